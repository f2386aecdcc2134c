import type { JsonMap } from '@/core/json'
import { newDatedGuid } from '@/core/text/dated-guid'
import type { FieldChange, RecordRowModel } from '@/forms/record-row/record-row-model'
import type { FieldRuleRunner } from '@/formulas/field-rules'
import { showFailure } from '@/ui/overlay'
import type { BillImporter } from '../../import/bill-importer'
import type { BillBlock } from '../../model/bill'
import type { BlockKind } from '../../model/block-kind'

/** How the rows of a part follow a product; undefined where they don't. */
export function productChoiceOf({ productChoice, productImageKind }: BlockKind) {
  if (productChoice || !productImageKind) return productChoice
  return { importKind: productImageKind, specification: 'specid' }
}

/** Lets a row of goods follow the product that the user chooses for it. */
export class ProductChoice {
  /** What the row takes over is no choice of the user. */
  private isWriting = false
  private running = new AbortController()
  private readonly release: () => void

  constructor(
    private readonly block: BillBlock,
    private readonly row: RecordRowModel,
    private readonly imports: BillImporter,
    private readonly rules: FieldRuleRunner,
  ) {
    this.release = row.onFieldChange((change) => this.follow(change))
  }

  /** What is on its way still comes, unless the row is given up. */
  dispose({ isGivenUp = false } = {}) {
    this.release()
    if (isGivenUp) this.running.abort()
  }

  private follow({ field, item }: FieldChange) {
    const choice = productChoiceOf(this.block.kind)
    const isChoice = ['goodscode', 'specno'].includes(field.field_name.toLowerCase())
    if (!choice || !isChoice || this.isWriting) return
    this.running.abort()
    this.running = new AbortController()
    this.write(() => this.takeKeys(choice.specification, item?.extra))
    if (item?.extra) void this.importProduct(choice.importKind, item.extra)
  }

  /** Without a product the goods are none of the company's. */
  private takeKeys(specification: string, product?: JsonMap) {
    const { productid = 0, productspecid = 0, recguid, specno } = product ?? {}
    const keys = {
      productid,
      [specification]: productspecid,
      specguid: recguid ?? newDatedGuid(),
      sourceguid: recguid ?? '',
      ...(product && { specno }),
    }
    for (const [name, value] of Object.entries(keys)) {
      // Below a product this field names that one.
      if (name !== this.block.kind.masterKey) this.row.findFormField(name)?.setFormFieldValue(value)
    }
  }

  private async importProduct(kind: number, product: JsonMap) {
    const { block, row, rules } = this
    const { signal } = this.running
    const takeUp = (write: () => void) => this.write(() => rules.takeUpImport(write))
    try {
      await this.imports.importProduct({ block, row, product, kind, signal, takeUp })
    } catch (error) {
      if (!signal.aborted) showFailure(error)
    }
  }

  private write(work: () => void) {
    this.isWriting = true
    try {
      work()
    } finally {
      this.isWriting = false
    }
  }
}
