import { isJsonMap, listMaps, textOf, type JsonMap } from '@/core/json'
import type { Bill } from './bill'
import { BillBlock } from './bill-block'
import type { BlockKind } from './block-kind'
import { billForms, customTableBlock, rowForms } from './custom-parts/kinds'
import { linkKinds, toLinkParts } from './custom-parts/linked-data'
import type { TableOrigin } from './table-forms'

type Kinds = Readonly<Record<string, BlockKind>>

/** What the server says of a part, and what it is; undefined: it doesn't show. */
interface FoundPart {
  entry: JsonMap
  origin: TableOrigin
  kind: BlockKind | undefined
}

/** The parts below a form, in the server's order: its own ones, then those that the company has added. */
export function buildBlocks(bill: Bill, form: JsonMap, kinds: Kinds = {}, above?: BillBlock) {
  const { fix_form, ...added } = isJsonMap(form.sub) ? form.sub : {}
  const forms = above ? { ...rowForms, ...above.kind.additionalForms } : billForms
  const { module_id } = bill.model.module
  const addedParts = Object.entries(added).flatMap(([name, entries]) => {
    if (name === 'customize_table') return listMaps(entries).map(toCustomTable)
    if (name !== 'customize_form') return []
    return listMaps(entries).flatMap((entry) => toCustomForms(entry, forms, module_id))
  })
  return [
    ...findOwnParts(listMaps(fix_form), kinds, { isBelow: !!above }),
    ...addedParts.filter(({ kind }) => kind?.isFixed),
    ...addedParts.filter(({ kind }) => !kind?.isFixed),
  ].flatMap((part) => buildBlock(bill, part, above))
}

function buildBlock(bill: Bill, { entry, origin, kind }: FoundPart, above?: BillBlock) {
  if (!kind) return []
  const block = new BillBlock(bill, kind, entry, origin, above)
  const { pictures } = block
  const below = buildBlocks(bill, entry, kind.blocks, block)
  block.childBlocks = pictures ? [...below, pictures] : below
  return [block]
}

/** Those that the server names, and those of which nobody needs to tell. `isBelow`: names count in any letter case. */
function findOwnParts(entries: readonly JsonMap[], kinds: Kinds, { isBelow = false }): FoundPart[] {
  const nameOf = ({ name }: JsonMap) => (isBelow ? textOf(name).toLowerCase() : textOf(name))
  const kindOfAnyName = Object.values(kinds).find(({ isOfAnyName }) => isOfAnyName)
  const names = new Set(entries.map(nameOf))
  const implied = Object.keys(kinds).filter((name) => kinds[name]?.isImplied && !names.has(name))
  return [...entries, ...implied.map((name) => ({ name }))].map((entry) => ({
    entry,
    origin: 'fixed',
    kind: kinds[nameOf(entry)] ?? kindOfAnyName,
  }))
}

const toCustomTable = (entry: JsonMap): FoundPart => ({
  // Imports know it by the number that it has among the tables of the company.
  entry: { ...entry, catalog_id: entry.id },
  origin: 'customTable',
  kind: customTableBlock(entry),
})

/** Links to what other modules know can become several parts. */
function toCustomForms(entry: JsonMap, forms: Kinds, module_id: number): FoundPart[] {
  const name = textOf(entry.customize_form)
  if (name === 'data_link') {
    return toLinkParts(entry, module_id).flatMap((part) => toCustomForms(part, forms, module_id))
  }
  const link = linkKinds[name]
  return [{ entry, origin: link ? 'link' : 'customForm', kind: link ?? forms[name] }]
}
