import { toRaw } from 'vue'
import { textOf } from '@/core/json'
import type { FormulaBlock, FormulaFieldDefinition, FormulaRow } from './page'

/** A field of a block, whichever row it is in. */
export interface FormulaParameter {
  readonly cursor: TableCursor
  /** In lower case. */
  readonly fieldName: string
  /** Missing for what is no field. */
  readonly definition: FormulaFieldDefinition | undefined
}

/**
 * Leads formulas through the rows of a block, and leaves the page's own place among them alone. The rows are
 * the raw ones: nothing redraws for what formulas read, and thousands of fields are read faster so.
 */
export class TableCursor {
  /** The row that formulas see now. */
  row: FormulaRow | undefined
  rows: readonly FormulaRow[] = []
  private readonly parametersByName = new Map<string, FormulaParameter>()
  private links: RowLinks | undefined

  constructor(
    readonly block: FormulaBlock,
    /** Missing for the head of the bill. */
    readonly parent?: TableCursor,
  ) {}

  /** How many blocks are above it. */
  get depth(): number {
    return this.parent ? this.parent.depth + 1 : 0
  }

  /** How its rows find theirs of the block above. Below the head of the bill every row counts. */
  get link() {
    return this.parent?.parent && this.block.link
  }

  getParameter(fieldName: string): FormulaParameter {
    const name = fieldName.toLowerCase()
    const known = this.parametersByName.get(name)
    if (known) return known
    const definition = toRaw(this.findFieldDefinition(name))
    const parameter = { cursor: this, fieldName: name, definition }
    this.parametersByName.set(name, parameter)
    return parameter
  }

  /** The fields that formulas know. */
  get parameters() {
    return this.parametersByName.values()
  }

  /** Nothing for a field that no formula knows. */
  findParameter(fieldName: string) {
    return this.parametersByName.get(fieldName.toLowerCase())
  }

  /** Takes up the rows that there are now, and the one that the page shows or has shown last. */
  refresh() {
    const current = toRaw(this.block.currentRowModel)
    const rows = [...(toRaw(this.block.table?.rows)?.values() ?? [])].map((row) => toRaw(row))
    this.rows = this.parent || !current ? rows : [current]
    this.links = this.linkToOwners()
    if (this.links) this.rows = [...this.links.owners.keys()]
    const last = this.rows.find((row) => row === this.row)
    this.row = current ?? (this.rows.length === 1 ? this.rows[0] : last)
  }

  /** Whether it is open which of its rows a formula means that names a field of one. */
  get isUndecided() {
    const { row, rows, links } = this
    if (!row) return rows.length > 0
    return !!links && links.owners.get(row) !== this.parent?.row
  }

  /** Shows formulas one row after another, and then the one from before. */
  visit(rows: Iterable<FormulaRow>, calculate: (row: FormulaRow) => void) {
    const goBack = this.keepPlace()
    try {
      for (const row of rows) {
        this.moveTo(row)
        calculate(row)
      }
    } finally {
      goBack()
    }
  }

  /** With a row comes the one above that it belongs to. */
  moveTo(row: FormulaRow) {
    this.row = row
    const owner = this.links?.owners.get(row)
    if (owner) this.parent?.moveTo(owner)
  }

  private keepPlace(): () => void {
    const { row } = this
    const goBackAbove = this.parent?.keepPlace()
    return () => {
      this.row = row
      goBackAbove?.()
    }
  }

  /** The rows that a formula of another block, or of this one, counts together: those shown beside it. */
  rowsSeenFrom(cursor: TableCursor): readonly FormulaRow[] {
    const owner = cursor.findRowOf(this.parent)
    return (owner && this.links?.owned.get(owner)) ?? this.rows
  }

  /** The rows whose formulas have to follow when they read a field that changed in some rows of a block. */
  rowsAffectedBy(
    source: TableCursor,
    changed: ReadonlySet<FormulaRow>,
    { counted }: { counted: boolean },
  ): Iterable<FormulaRow> {
    if (source === this && !counted) return changed
    if (source.parent === this) {
      const owners = source.links?.owners
      if (owners) return [...changed].flatMap((row) => owners.get(row) ?? [])
    }
    if (!counted && source === this.parent) {
      const owned = this.links?.owned
      if (owned) return [...changed].flatMap((row) => owned.get(row) ?? [])
    }
    return this.rows
  }

  /** The row of a block above that its own belongs to, or its own. */
  private findRowOf(block: TableCursor | undefined): FormulaRow | undefined {
    return this === block ? this.row : this.parent?.findRowOf(block)
  }

  private linkToOwners(): RowLinks | undefined {
    const { link } = this
    if (!link || !this.parent) return undefined
    return linkRows(this.rows, link.field, this.parent.rows, link.parentField)
  }

  private findFieldDefinition(name: string) {
    return this.block.fields.find((field) => field.field_name.toLowerCase() === name)
  }
}

interface RowLinks {
  owners: Map<FormulaRow, FormulaRow>
  owned: Map<FormulaRow, FormulaRow[]>
}

function linkRows(
  rows: readonly FormulaRow[],
  field: string,
  owners: readonly FormulaRow[],
  ownerField: string,
): RowLinks {
  const ownersByKey = new Map(owners.map((owner) => [keyOf(owner, ownerField), owner]))
  const links: RowLinks = {
    owners: new Map(),
    owned: new Map(owners.map((owner) => [owner, []])),
  }
  for (const row of rows) {
    const owner = ownersByKey.get(keyOf(row, field))
    if (!owner) continue
    links.owners.set(row, owner)
    links.owned.get(owner)?.push(row)
  }
  return links
}

function keyOf(row: FormulaRow, field: string) {
  return textOf(toRaw(row.data)[field]).toLowerCase()
}
