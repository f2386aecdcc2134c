import { isJsonMap, isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { translateKey } from '@/core/translations'

const rightNames = [
  'new',
  'edit',
  'delete',
  'finish',
  'audit_edit',
  'audit_no_pass',
  'return_back',
  'un_audit_edit',
] as const

type TrackingRights = Record<(typeof rightNames)[number], boolean>

/** Where the records of a kind come from. */
type TrackingSource = 'elsewhere' | 'app' | 'unknown'
const sources: Record<number, TrackingSource> = { 0: 'elsewhere', 1: 'app' }

/** A kind of follow-up, or the steps below each of its records, as the company has set it up. */
export interface TrackingConfig {
  track_id: number
  track_name: string
  /**
   * `elsewhere`: other records wait here to be finished; `app`: people make them, and may have them approved. Others are
   * only read.
   */
  source: TrackingSource
  /** Fields of its records, in lower case: their key, what says that they are finished, whose they are. */
  source_key: string
  finish_field: string
  opcode_field: string
  /** The date that lists go by, as the server calls it. */
  create_time_field: string
  /** Products belong to its records, with their pictures. */
  product_image: boolean
  is_audit: boolean
  popup_edit: boolean
  rights: TrackingRights
  /** The steps and tables of its records, and the files. */
  sub_track: readonly TrackingConfig[]
  customize_form: readonly JsonMap[]
  customize_table: readonly JsonMap[]
  edit_visible: string
}

export const hasConfig = (module: object): module is { config: TrackingConfig } =>
  'config' in module

export function parseTrackingConfig(map: JsonMap): TrackingConfig {
  const { purview } = map
  if (!isJsonMap(purview) || !Number(map.track_id)) {
    throw new Error(translateKey('common.data_load_error'))
  }
  const nameIn = (key: string) => textOf(map[key]).toLowerCase()
  return {
    track_id: Number(map.track_id),
    track_name: textOf(map.track_name),
    source: sources[Number(map.source_type ?? -1)] ?? 'unknown',
    source_key: nameIn('source_key'),
    finish_field: nameIn('finish_field'),
    opcode_field: nameIn('opCode_field'),
    create_time_field: textOf(map.create_time_field),
    product_image: isTrue(map.product_image),
    is_audit: isTrue(map.is_audit),
    popup_edit: map.popup_edit === '1',
    rights: Object.fromEntries(
      rightNames.map((name) => [name, isTrue(purview[name])]),
    ) as TrackingRights,
    sub_track: listMaps(map.sub_track).map(parseSteps),
    customize_form: listMaps(map.customize_form).filter(({ customize_form }) =>
      ['attachment', 'image'].includes(textOf(customize_form)),
    ),
    customize_table: listMaps(map.customize_table),
    edit_visible: textOf(map.edit_visible ?? '1'),
  }
}

/** The server may name these for steps, too, but keeps them for the record alone. */
const parseSteps = (map: JsonMap) =>
  parseTrackingConfig({
    ...map,
    purview: {},
    sub_track: [],
    customize_form: [],
    customize_table: [],
  })

/** By which the workspace and the saved choices of users know a kind. */
export const kindNumber = (trackId: number) => 390_000 + trackId

/** Its list form; the one to edit follows. */
const formIdOf = ({ track_id }: TrackingConfig) => kindNumber(track_id) * 100 + 1

/** The forms of a kind, as those of all modules are told. */
export function toStructure(config: TrackingConfig): JsonMap {
  const form_id = formIdOf(config)
  return {
    name: stepsName(config),
    track_id: config.track_id,
    caption: config.track_name,
    id_field_name: config.source_key,
    form_id,
    form_id_edit: form_id + 1,
    edit_visible: config.edit_visible,
    detail_visible: '0',
    sub: {
      fix_form: [
        ...(config.product_image ? [{ name: 'images', edit_visible: '1', is_readonly: '1' }] : []),
        ...config.sub_track.map(toStructure),
      ],
      customize_form: config.customize_form,
      customize_table: config.customize_table,
    },
  }
}

export const stepsName = ({ track_id }: TrackingConfig) => `track${track_id}`
