/** What a server connection holds that the user can change. */
export interface ServerConnectionValues {
  name: string
  host: string
  port: number
  isDefault: boolean
}

/** The values that the edit page starts with, and the place of the connection that it changes, if there is one. */
export class ServerConnectionEditArgs {
  constructor(
    readonly values: ServerConnectionValues,
    readonly index?: number,
  ) {}
}

/** The release notes of one version. */
export class VersionHistoryEntry {
  constructor(
    readonly version: string,
    readonly publishedAt: Date | undefined,
    readonly description: string,
  ) {}
}
