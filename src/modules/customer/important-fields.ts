import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { perSession, type UserSession } from '@/core/session'
import { loadCached } from '@/core/session/load-cached'
import { equalsIgnoringCase } from '@/core/text'

const TABLE = 'Important_Fields'

/** The server's numbers for the forms that have such fields. */
const formNumbers = { customer: '1000101', contact: '1000102' }

/** Fields that a user sees, or changes, only of customers whom he may work with. */
class ImportantFields {
  private rows: readonly JsonMap[] = []
  /** The flags of customers as lists told them, by their ids: the records may tell less. */
  private readonly listed = new Map<number, JsonMap>()

  constructor(private readonly session: UserSession) {}

  async load() {
    const data = { table_name: [TABLE] }
    const load = () => this.session.loadData('common/cache-data', { data })
    const answer = await loadCached(TABLE, load, this.session)
    // Nothing said of them is no leave to show what was kept back so far.
    if (answer?.[TABLE]) this.rows = listMaps(answer[TABLE])
  }

  /** The company may have changed them since. */
  async reload() {
    this.session.cache.forgetCachedValue(TABLE)
    await this.load()
  }

  /** In lower case. */
  namesOf(form: keyof typeof formNumbers) {
    return this.rows
      .filter(
        ({ importantdetailid, checked }) =>
          textOf(importantdetailid) === formNumbers[form] && isTrue(checked),
      )
      .map(({ fieldname }) => textOf(fieldname).toLowerCase())
  }

  /** Keeps what the row of a list says of a customer whose record is opened. */
  rememberRow(row: JsonMap) {
    this.listed.set(Number(row.id), row)
  }

  /** Whoever has taken a customer on since is kept from nothing that was told while he was somebody else's. */
  forgetFormer(customer: JsonMap) {
    const id = Number(customer.id)
    const former = this.listed.get(id)
    if (!former || this.isOwn(former) || !this.isOwn(customer)) return
    this.listed.delete(id)
    this.session.cache.forgetCachedValue(`${TABLE} ${id}`)
  }

  private isOwn({ opcode }: JsonMap) {
    return equalsIgnoringCase(textOf(opcode), this.session.userName)
  }

  /** What is kept from the user of a customer. The stricter one of his row and his record counts. */
  limitsOf(customer: JsonMap = {}) {
    const limits = [customer, this.listed.get(Number(customer.id))].map(readFlags)
    return {
      locked: limits.some(({ locked }) => locked),
      hidden: limits.some(({ hidden }) => hidden),
    }
  }

  /** Whether the user may not see a field of a customer, or of the people there. */
  isSecret(form: keyof typeof formNumbers, fieldName: string, customer?: JsonMap) {
    return this.limitsOf(customer).hidden && this.namesOf(form).includes(fieldName)
  }

  /** The addresses of a customer's people if the user may not see them, wherever he comes from. */
  findSecretAddresses(id: number) {
    const load = () => this.loadSecretAddresses(id)
    return loadCached(`${TABLE} ${id}`, load, this.session)
  }

  private async loadSecretAddresses(id: number) {
    await this.load()
    if (!this.namesOf('contact').includes('linkemail')) return []
    const data = { bill_id: id }
    const customer = await this.session.loadData('customer/get', { data })
    if (!this.isSecret('contact', 'linkemail', { ...customer, id })) return []
    const contacts = await this.session.loadDataList('customer/contact', { data })
    return contacts.map(({ linkemail }) => textOf(linkemail))
  }
}

export const importantFields = perSession((session) => new ImportantFields(session))

/** What a customer's flags keep from the user: to change his important fields, and to see them. */
function readFlags({ operpurview }: JsonMap = {}) {
  const flags = textOf(operpurview)
  const [locked, hidden] = flags.length > 3 ? flags : ''
  return { locked: locked === '1' || hidden === '1', hidden: hidden === '1' }
}
