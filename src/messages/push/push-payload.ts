import { isJsonMap, parseJsonMap, textOf, type JsonMap } from '@/core/json'
import { getPermittedModuleHandler } from '@/bills/registry/module-handlers'
import { tryOperation } from '@/ui/overlay/run-operation'
import { whenIdle } from '@/ui/overlay/when-idle'

/** Where the push client of an Android phone puts what the server has sent, as JSON. */
const ANDROID_EXTRA = 'cn.jpush.android.EXTRA'

/** Opens what a notification points to; one that names nothing is an error. */
export async function openPushExtras(extras: unknown) {
  const sent = isJsonMap(extras) ? (extras[ANDROID_EXTRA] ?? extras) : extras
  const map = typeof sent === 'string' ? parseJsonMap(sent) : sent
  if (!isJsonMap(map)) throw new TypeError('the extras of a notification are no map')
  if (!Object.keys(map).length) return
  const { module_id, ...payload } = parsePushPayload(map)
  await whenIdle()
  const handler = getPermittedModuleHandler(module_id)
  if (handler) await tryOperation(() => handler.openNotification(payload))
}

function parsePushPayload(map: JsonMap) {
  const readNumber = (key: string) => {
    const text = textOf(map[key] ?? 0).trim()
    if (!/^[+-]?\d+$/.test(text)) throw new TypeError(`${key} of a notification is no number`)
    return Number(text)
  }
  return { module_id: readNumber('module_id'), id: readNumber('id'), type: readNumber('type') }
}
