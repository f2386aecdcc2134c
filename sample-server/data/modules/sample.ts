/*
 * Defines module 3800, which shares its head fields with the notices of 5500 and derives its
 * sample bills from them.
 */
import { billModule } from './bill.ts'
import { attachments } from './parts.ts'
import { after } from './sample-bills.ts'
import { headOfSamples } from './sample-notice.ts'

/**
 * Notices precede their contract by 20 days, so samples fall about 13 days before it.
 */
export const sample = billModule(3800, {
  caption: { zh: '样品单', en: 'Sample' },
  prefix: 'SA',
  head: `sampleno ${headOfSamples}`,
  words: { carrydate: ['寄样日期', 'Sent on'] },
  card: 'sampleno, custname, opcode carrydate',
  overview: 'sampleno custname carrydate',
  parts: [attachments()],
  bills: after(5500, { days: 7 }),
})
