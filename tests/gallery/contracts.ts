/*
 * Plays the server for the gallery's lists, with contracts made up by number and two switches that
 * make its answers fail or wait. The state is reactive, so a page can change it while a query is
 * under way.
 */
import { reactive } from 'vue'
import { pause } from '@/core/pause'

export interface Contract {
  id: number
  customer: string
  amount: string
}

/** Some rows are higher than others. */
const contract = (id: number): Contract => ({
  id,
  customer:
    id % 7 ? `Customer ${id}` : `Customer ${id} with a name that is long enough for two lines`,
  amount: `${(id * 137) % 9000}.00 USD`,
})

const rowsFrom = (count: number) => Array.from({ length: count }, (_, index) => contract(index + 1))

/** What a server would hold. */
export const server = reactive({
  failing: false,
  waiting: false,
  contracts: rowsFrom(5000),

  fill(count: number) {
    this.contracts = rowsFrom(count)
  },

  /** One that somebody else has just entered. */
  add() {
    this.contracts = [contract(this.contracts.length + 1), ...this.contracts]
  },

  async remove(ids: readonly number[]) {
    this.contracts = this.contracts.filter(({ id }) => !ids.includes(id))
  },

  async query(text: string, first: number, size: number) {
    // Pauses at least once, then until waiting is off. failing is read only afterwards, so it can
    // still be switched meanwhile.
    do await pause(300)
    while (this.waiting)
    if (this.failing) throw new Error('The server cannot be reached, please check the network')
    const found = this.contracts.filter(({ customer }) => customer.includes(text))
    // row_count counts all matches: of 120, first 100 and size 50 give 20 rows.
    return { rows: found.slice(first, first + size), row_count: found.length }
  },
})
