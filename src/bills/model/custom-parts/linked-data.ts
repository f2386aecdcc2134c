import { listMaps, textOf, type JsonMap } from '@/core/json'
import type { FieldDefinition } from '@/forms/fields/definition'
import type { BillBlock } from '../bill'
import { isVisible, type BlockKind } from '../block-kind'

/** How many rows the server tells at once. */
export const LINKED_PAGE_SIZE = 50
/** What other modules tell may have no key, or the same one twice: each row is known by its place. */
const PLACE = '__place'

export const linkKinds: Readonly<Record<string, BlockKind>> = {
  links: { look: 'group' },
  link: { look: 'rows', loadPage: loadLinkedData, detailRoute: '/Spec/view' },
}

/**
 * A form of linked data shows what the server gathers from other modules for a bill. It becomes one part with all of its
 * links, or a part for each of them.
 */
export function toLinkParts(form: JsonMap, module_id: number): JsonMap[] {
  const links = listMaps(form.link_list)
  const isGroup = textOf(form.combine_to_parent) === '0'
  const parts = links.map((link) => {
    const [caption, other] = [textOf(link.caption), textOf(link.link_caption)]
    return {
      ...link,
      module_id,
      customize_form: 'link',
      id_field_name: PLACE,
      caption: isGroup ? other || caption : caption || other,
    }
  })
  if (!isGroup) return parts
  const isShown = (key: 'edit_visible' | 'detail_visible') =>
    textOf(form[key]) === '1' && links.some((link) => isVisible(link[key]))
  return [
    {
      ...form,
      customize_form: 'links',
      edit_visible: isShown('edit_visible') ? '1' : '0',
      detail_visible: isShown('detail_visible') ? '1' : '0',
      sub: { customize_form: parts },
    },
  ]
}

/** Gets one page of what a link leads to. `parent`: the row of the part above that it begins with. */
async function loadLinkedData(block: BillBlock, page_index: number, parent?: JsonMap) {
  const { bill, entry, forms } = block
  const record = parent ?? bill.head?.data
  if (bill.id <= 0 || !record) return []
  await forms.load()
  const above = parent && bill.blocks.find((part) => holds(part, block))
  const data = {
    id: Number(entry.id),
    manage_id: Number(entry.kind_id ?? 0),
    module_id: bill.model.module.module_id,
    bill_id: bill.id,
    cust_id: 0,
    arguments: buildLinkArguments(entry.arguments, record, (above ?? bill).fields),
    page_size: LINKED_PAGE_SIZE,
    page_index,
  }
  const rows = await bill.session.loadDataList('customize/link-load', { data })
  const first = (page_index - 1) * LINKED_PAGE_SIZE + 1
  const records = rows.map((row, index) => ({ ...row, [PLACE]: first + index }))
  if (page_index === 1) block.table.loadRows([])
  for (const record of records) block.table.putRowFromMap(record)
  return records
}

const textTypes = ['ftString', 'ftMemo', 'ftText']

function buildLinkArguments(
  names: unknown,
  record: JsonMap,
  fields: readonly Pick<FieldDefinition, 'field_name' | 'fieldType'>[],
) {
  return (Array.isArray(names) ? names.map(textOf) : []).filter(Boolean).map((name) => {
    const key = name.toLowerCase()
    const field = fields.find(({ field_name }) => field_name.toLowerCase() === key)
    const unicode = !!field && textTypes.includes(field.fieldType)
    return { name, value: textOf(record[key]), unicode }
  })
}

function holds({ childBlocks }: BillBlock, block: BillBlock): boolean {
  return childBlocks.some((child) => child === block || holds(child, block))
}
