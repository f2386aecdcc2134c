import type { BrowserClient } from '@sentry/browser'

let client: BrowserClient | undefined

/** From now on crashes go to the maker: the error and its place in the code, nothing that the user did or typed. */
export async function startCrashReports(dsn: string): Promise<void> {
  // Taken out by name, so that the rest of the package stays out of the build.
  const {
    BrowserClient,
    dedupeIntegration,
    defaultStackParser,
    httpContextIntegration,
    linkedErrorsIntegration,
    makeFetchTransport,
  } = await import('@sentry/browser')
  client = new BrowserClient({
    dsn,
    release: `${__APP_INFO__.id}@${__APP_INFO__.version}+${__APP_INFO__.build}`,
    transport: makeFetchTransport,
    stackParser: defaultStackParser,
    integrations: [dedupeIntegration(), linkedErrorsIntegration(), httpContextIntegration()],
    dataCollection: { userInfo: false },
    sendClientReports: false,
  })
  client.init()
}

/** Answers whether the error is on its way: it is not before the reports have started. */
export function reportCrash(error: unknown): boolean {
  // The hint lets the error's own causes go along.
  return client?.captureException(error, { originalException: error }) !== undefined
}
