// The parts of a record, by name.
import type { BillBlock } from '@/bills/model/bill-block'

export function partOf({ blocks }: { blocks: readonly BillBlock[] }, name: string) {
  const part = blocks.find((block) => block.name === name)
  if (!part) throw new Error(`no ${name}`)
  return part
}
