import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { currentSession } from '@/core/session'
import { localizeServerText, translateKey } from '@/core/translations'
import { importTypes, type ImportDetail, type ImportScheme } from '../model/import-scheme'
import { loadCached } from '@/core/session/load-cached'

/** Takes one value over. Its names are in lower case. */
export interface ImportFieldMapping {
  /** A field of the source row, or `newGuid` or `newMasterGuid`. */
  source: string
  target: string
  /** In place of anything from the source. */
  fixed: string | undefined
  /** Whether a row is refused that has this value in common with another one, or that differs in it. */
  exists_check: boolean
  same_check: boolean
}

/** A new row's own guid, and that of the row it belongs to. */
export const newGuid = '[newguid]'
export const newMasterGuid = '[newmasterguid]'

/** What the user may fill a table with by himself. */
export async function loadImportSchemes(catalog_id: number) {
  if (catalog_id < 1) return []
  const answer = await loadDefinition('import/main', { catalog_id })
  return listMaps(answer?.data)
    .filter(({ is_visible }) => isTrue(is_visible))
    .map(parseImportInterface)
    .filter(isImportEntryOffered)
}

/** Undefined where the company has set up no such import. */
export async function loadImportInterface(import_kind: number) {
  const map = await loadDefinition('import/interface', { import_kind })
  return map && parseImportDetail(map)
}

export async function loadImportFields({ import_detail_id, import_event_kind }: ImportDetail) {
  const answer = await loadDefinition('import/field', { import_detail_id })
  const event = { dest_field_name: 'eventkind', is_fix: 1, fix_value: import_event_kind }
  const maps = listMaps(answer?.data)
  return [...maps, ...(import_event_kind > 0 ? [event] : [])].map(parseImportFieldMapping)
}

/** All pages share them: they change as seldom as forms do. */
export function loadDefinition(path: string, data: JsonMap) {
  return loadCached(path + JSON.stringify(data), () => currentSession().loadData(path, { data }))
}

/** Fills a table from the products. */
export const makeProductScheme = (import_kind: number): ImportScheme => ({
  import_kind,
  import_type: 'product',
  import_ext_type: 0,
  select_kind: 0,
  caption: translateKey('common.import_product'),
})

function parseImportInterface(map: JsonMap): ImportScheme {
  const import_type = importTypes[Number(map.import_type)] ?? 'normal'
  return {
    import_kind: Number(map.import_kind),
    import_type,
    import_ext_type: Number(map.import_ext_type ?? 0),
    select_kind: Number(map.select_kind ?? 0),
    /** In the language in use, which may change, or get its captions, while a bill is open. */
    get caption() {
      return import_type === 'product'
        ? translateKey('common.import_product')
        : localizeServerText(textOf(map.import_desc))
    },
  }
}

/** Customers are imported when they are chosen in the bill. */
function isImportEntryOffered({ import_type, select_kind }: ImportScheme) {
  return import_type === 'normal' ? select_kind > 0 : import_type.startsWith('product')
}

function parseImportDetail(map: JsonMap): ImportDetail {
  const { sub_import_interface: below, source_property_table, source_view_name } = map
  return {
    import_detail_id: Number(map.import_detail_id),
    import_kind: Number(map.import_kind ?? 0),
    import_desc: localizeServerText(textOf(map.import_desc)),
    source_module_id: Number(map.source_module_id ?? 0),
    source_inter_face_id: Number(map.source_inter_face_id ?? 0),
    dest_table_catalog_id: Number(map.dest_table_catalog_id),
    bill_id_name: textOf(map.bill_id_name),
    custom_id_name: textOf(map.custom_id_name),
    master_id_name: textOf(map.master_id_name),
    linksByCustomId:
      isTrue(map.source_is_custom) && !textOf(source_view_name) && !!textOf(source_property_table),
    import_event_kind: Number(map.import_event_kind ?? 0),
    isFed: isTrue(map.table_uses),
    below: listMaps(below).map(parseImportDetail),
  }
}

function parseImportFieldMapping(map: JsonMap): ImportFieldMapping {
  return {
    source: textOf(map.source_field_name).toLowerCase(),
    target: textOf(map.dest_field_name).toLowerCase(),
    fixed: isTrue(map.is_fix) ? textOf(map.fix_value) : undefined,
    exists_check: isTrue(map.exists_check),
    same_check: isTrue(map.same_check),
  }
}
