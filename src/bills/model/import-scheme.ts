import type { JsonMap } from '@/core/json'

/** In the order of the server's numbers. */
export const importTypes = ['normal', 'product', 'material', 'customer', 'productMaterial'] as const
type ImportType = (typeof importTypes)[number]

/** One way to fill a table, as its menu offers it. */
export interface ImportScheme {
  import_kind: number
  import_type: ImportType
  /** By this a module knows which of them fit its bill. */
  import_ext_type: number
  /** How the user finds the records; 0: he can't. */
  select_kind: number
  caption: string
}

/** Fills one table from the rows of another one. What lies below fills further tables from what belongs to these rows. */
export interface ImportDetail {
  import_detail_id: number
  import_kind: number
  import_desc: string
  /** The module that its rows come from. */
  source_module_id: number
  /** The form that its rows come from. */
  source_inter_face_id: number
  /** The table that it fills. */
  dest_table_catalog_id: number
  /** The fields of the source rows with their keys: the server's own, and that of a table which a company has added. */
  bill_id_name: string
  custom_id_name: string
  /** The field that names the record they belong to, and whether it does so by the latter key. */
  master_id_name: string
  linksByCustomId: boolean
  /** What its rows keep of where they come from; 0: nothing. */
  import_event_kind: number
  /** Another import fills its table: the module says which. */
  isFed: boolean
  below: readonly ImportDetail[]
}

/** The records that an import takes, and which of the rows below them; none: all. */
export interface ImportSource {
  ids: readonly string[]
  rowIds?: readonly string[] | undefined
  /** The bill was filled from the same record before: only rows come. Otherwise that is found out. */
  keepsHead?: boolean
  /** What the goods are known to have besides: an article of the stock lies in one place, and is of one lot. */
  goods?: JsonMap
  /** What the bill held when the records were chosen, if not right now: what has been written since stays. */
  before?: JsonMap | undefined
}
