import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import { debugLog } from '@/core/log'
import { refusal, RENEWAL_TIMEOUT } from '@/core/requests'
import type { UserSession } from '@/core/session'
import { backgroundWrites, writeInBackground } from '@/core/database/background-writes'
import {
  buildFormIdKey,
  deviceNumber,
  FormLayout,
  parseFormSetFields,
  type FormLayoutRequest,
} from './form-layout'
import { LayoutStore, type StoredLayout } from './layout-store'

interface LayoutSource {
  /** Tells the versions of the layouts. */
  versionPath: string
  /** Tells their fields. */
  fieldPath: string
  /** Where the device keeps the fields. */
  tableName: string
  schemeId: number
  session: UserSession
}

/** The layouts of one scheme. They are fetched again only when their version has moved. */
export class LayoutScheme {
  /** By the keys of the forms; undefined: the server has none for it. */
  private readonly layouts = new Map<string, FormLayout | undefined>()
  private readonly store: LayoutStore
  private lastLoad: Promise<unknown> = Promise.resolve()

  constructor(private readonly source: LayoutSource) {
    this.store = new LayoutStore(source.tableName, source.schemeId, source.session.databaseName)
  }

  findLayout(form: FormLayoutRequest) {
    return this.layouts.get(buildFormIdKey(form))
  }

  registerLayout(layout: FormLayout) {
    if (!this.findLayout(layout)) this.layouts.set(buildFormIdKey(layout), layout)
  }

  /** Answers whether they are as the server has them now. */
  loadAll() {
    return this.inTurn(() => this.load())
  }

  /** Loads the layouts of the forms that were not asked for before. */
  loadForms(forms: readonly FormLayoutRequest[]) {
    return this.inTurn(async () => {
      const wanted = new Map(forms.map((form) => [buildFormIdKey(form), form]))
      for (const [key, { form_id }] of wanted) {
        if (form_id <= 0 || this.layouts.has(key)) wanted.delete(key)
      }
      if (wanted.size) await this.load([...wanted.values()])
    })
  }

  /** The second of two loads finds what the first has brought. */
  private inTurn<Result>(load: () => Promise<Result>) {
    const run = this.lastLoad.then(load, load)
    this.lastLoad = run
    return run
  }

  private async load(forms?: readonly FormLayoutRequest[]) {
    const stored = await this.readStored()
    try {
      await this.update(stored, forms)
      return true
    } catch (error) {
      const wanted = forms?.map(buildFormIdKey) ?? [...stored.keys()]
      const isMissing = (key: string) => !this.layouts.has(key)
      // While the server is away, what the device keeps serves.
      const kept = wanted.filter(isMissing).map((key) => stored.get(key))
      await this.useStored(kept.filter(isJsonMap))
      if (wanted.some(isMissing) || !this.layouts.size) throw error
      return false
    }
  }

  private async readStored() {
    try {
      await backgroundWrites()
      return await this.store.readFormSetChangeRows(deviceNumber())
    } catch (error) {
      // What the device keeps only saves time.
      debugLog('readFormSetChangeRows: ', error)
      return new Map<string, JsonMap>()
    }
  }

  private async update(stored: Map<string, JsonMap>, forms?: readonly FormLayoutRequest[]) {
    const device_id = deviceNumber()
    const data = { device_id, ...(forms && { form_id_list: forms }) }
    const timeout = !forms && this.layouts.size ? RENEWAL_TIMEOUT : undefined
    const rows = await this.source.session.loadDataList(this.source.versionPath, { data, timeout })
    // Who has kept some knows that there are any.
    if (!forms && !rows.length && stored.size) throw refusal('')
    const versions = new Map<string, JsonMap>(
      rows.filter(isJsonMap).map((row) => [buildFormIdKey(row), { ...row, device_id }]),
    )

    for (const form of forms ?? []) {
      const key = buildFormIdKey(form)
      if (!versions.has(key)) this.layouts.set(key, undefined)
    }

    const kept = [...versions.values()].filter((row) => {
      const known = stored.get(buildFormIdKey(row))
      return known && versionOf(known) === versionOf(row)
    })
    const used = await this.useStored(kept)
    const changed = [...versions].filter(([key]) => !used.has(key))
    if (changed.length)
      await this.fetchFormLayoutFields(new Map(changed), { all: !forms && !kept.length })
  }

  /** Answers the keys of those that the device could read. */
  private async useStored(versions: readonly JsonMap[]) {
    const keys = versions.map(buildFormIdKey)
    const fields = keys.length && (await this.store.readFormSetRows(keys).catch(debugLog))
    if (!fields) return new Set<string>()
    for (const version of versions) this.addLayout(version, fields.get(buildFormIdKey(version)))
    return new Set(keys)
  }

  private async fetchFormLayoutFields(versions: Map<string, JsonMap>, { all }: { all: boolean }) {
    const forms = [...versions.values()].map(({ form_id, form_type_ex }) => ({
      form_id: Number(form_id),
      form_type_ex: Number(form_type_ex ?? 0),
    }))
    const items = await this.source.session.loadDataList(this.source.fieldPath, {
      data: { device_id: deviceNumber(), ...(!all && { form_id_list: forms }) },
    })
    const told = new Map(listMaps(items).map((item) => [buildFormIdKey(item), item.data]))
    const loaded: StoredLayout[] = []
    for (const [key, version] of versions) {
      const fields = listMaps(told.get(key))
      const isTold = Array.isArray(told.get(key))
      // An older layout is better than none.
      if (isTold || !this.layouts.get(key)) this.addLayout(version, fields)
      // What the server has not told is asked for again after the next sign-in.
      if (isTold) loaded.push({ version, fields })
    }
    writeInBackground(() => this.store.storeFormLayoutFields(loaded))
  }

  private addLayout(version: JsonMap, fields: readonly JsonMap[] = []) {
    const layout = new FormLayout(Number(version.form_id), Number(version.form_type_ex ?? 0))
    layout[deviceNumber() ? 'tablet' : 'phone'] = parseFormSetFields(fields)
    this.layouts.set(buildFormIdKey(version), layout)
  }
}

/** Two layouts of a form are the same when this is. */
function versionOf({ scheme_id, edit_num }: JsonMap) {
  return [scheme_id, edit_num].map((part) => textOf(part) || '0').join()
}
