import type { Row } from '../data/modules/module.ts'

export const articleOf = ({ goodscode, specno }: Row) => `${goodscode} ${specno ?? ''}`.trim()

/** Products get other numbers, and bills keep those that they were written with. */
export class ArticleNumbers {
  private readonly ids = new Map<string, unknown>()
  private readonly present = new Map<unknown, Row>()

  /** Remembers what a product calls its specifications. */
  note({ goodscode }: Row, specifications: Row[]) {
    for (const { productspecid, specno } of specifications) {
      const numbers = { goodscode, specno }
      this.ids.set(articleOf(numbers), productspecid)
      this.present.set(productspecid, numbers)
    }
  }

  /** The goods as their product is called now. */
  renew(goods: Row): Row {
    const numbers = this.present.get(goods.specid || this.ids.get(articleOf(goods)))
    return numbers ? { ...goods, ...numbers } : goods
  }
}
