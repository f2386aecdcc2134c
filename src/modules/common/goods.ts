import type { Bill } from '@/bills/model/bill'

/** The part with the goods of a bill. */
export const findGoods = ({ blocks }: Bill) => blocks.find(({ kind }) => kind.goods)
