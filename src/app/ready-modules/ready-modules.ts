import { watch } from 'vue'
import { findModuleEntry, workspaceModuleTable } from '@/bills/registry/catalogue'
import { hasModuleRight } from '@/bills/registry/module-handlers'
import { debugLog } from '@/core/log'
import { pause } from '@/core/pause'
import { currentSession, type UserSession } from '@/core/session'
import { loadBillModule } from '@/modules/routes'
import { preferences } from '@/platform/preferences'
import { pages } from '@/ui/page-stack/pages'
import { loadSharedSheets } from './shared-sheets'

const MOST = 8
/** A page that has asked for nothing for so long rests. */
const REST = 500

/** Remembers which modules the user opens, and gets the last ones ready at his next sign-ins. */
export function startReadyModules() {
  watch(
    () => pages.open.at(-1)?.name,
    (name) => {
      const opened = workspaceModuleTable.find(({ route }) => route && route === name)
      if (opened) void remember(opened.module_id).catch(debugLog)
    },
  )
  watch(currentSession, (session) => session.signedIn && getLastModulesReady(session), {
    immediate: true,
  })
}

async function remember(moduleId: number) {
  const session = currentSession()
  const others = (await readLastModules(session)).filter((id) => id !== moduleId)
  await preferences.set(keyOf(session), [moduleId, ...others].slice(0, MOST).join())
}

async function readLastModules(session: UserSession) {
  return ((await preferences.get(keyOf(session))) ?? '').split(',').filter(Boolean).map(Number)
}

const keyOf = (session: UserSession) => session.preferenceKey('last_modules')

/** Ends once the user waits for nothing. */
export async function untilAtRest(session: UserSession) {
  do await pause(REST)
  while (session.isBusy)
}

/** One after the other, and only while the user waits for nothing. What fails comes when it is needed. */
async function getLastModulesReady(session: UserSession) {
  await untilAtRest(session)
  await loadSharedSheets().catch(debugLog)
  for (const moduleId of await readLastModules(session)) {
    await untilAtRest(session)
    if (session.ended) return
    if (hasModuleRight(session, moduleId)) await getReady(moduleId, session).catch(debugLog)
  }
}

async function getReady(moduleId: number, session: UserSession) {
  const entry = findModuleEntry(moduleId)
  if (!entry || !Object.hasOwn(pages.routes, entry.route)) return
  await pages.loadPage(entry.route, undefined)
  const module = await loadBillModule(moduleId)
  if (!module) return
  const { getOrCreateModuleModel } = await import('@/bills/model/module-model')
  await getOrCreateModuleModel(module, session)
}
