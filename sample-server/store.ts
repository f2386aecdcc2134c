import { randomBytes } from 'node:crypto'
import packageInfo from '../package.json' with { type: 'json' }
import { Account } from './account.ts'
import { articleOf } from './bills/article-numbers.ts'
import { atMost, leftBy, remainingOf, rowsOfTakers } from './bills/follow-ups.ts'
import { CustomerRecords } from './bills/customer-records.ts'
import { CustomerShares } from './bills/customer-shares.ts'
import { ModuleRecords } from './bills/records.ts'
import { Stock } from './bills/stock.ts'
import { StockRecords } from './bills/stock-records.ts'
import { TrackedRecords } from './bills/tracked-records.ts'
import { Refusal } from './calls.ts'
import { Chat } from './chat/chat.ts'
import { billFiles } from './data/bill-files.ts'
import { deviceBindings } from './data/devices.ts'
import { makeDictionaries } from './data/dictionaries.ts'
import { makeForms } from './data/forms/index.ts'
import type { ModuleId } from './data/modules/catalogue.ts'
import { contactInfo } from './data/modules/contact-info.ts'
import { customer } from './data/modules/customer.ts'
import { sumOf } from './data/modules/goods.ts'
import type { InPlace } from './data/modules/imports.ts'
import { moduleOf, takersFrom, type BillModule, type Row } from './data/modules/module.ts'
import { partsOf, product } from './data/modules/product.ts'
import { sale } from './data/modules/sale.ts'
import { storage } from './data/modules/storage.ts'
import { users } from './data/users.ts'
import { MailArchive } from './mail/archive.ts'
import { Contacts } from './mail/contacts.ts'
import { Agenda } from './messages/agenda.ts'
import { ContactReminders } from './messages/contact-reminders.ts'
import { MessageBox } from './messages/message-box.ts'
import type { StoredFile } from './stored-file.ts'

const hour = 3_600_000
/** How long after its expiry a token can still be exchanged for a new one. */
const renewalPeriod = 15 * 24 * hour

/** As the wire has it. */
interface Feedback {
  companyName?: string | null
  linkMan?: string | null
  email?: string | null
  linkTel?: string | null
  content: string
}

/** As the wire has them. */
interface ApprovalLogEntry {
  id: number
  approval_type: number
  bill_id: number
  operation_type: number
  operation_name: string
  operation_time: string
  op_code: string
  op_name: string
  note: string
}

interface OperationLogEntry {
  id: number
  kind: number
  bill_id: number
  /** 2: added, 4: changed, 6: deleted. */
  type: number
  log: string
  op_name: string
  update_time: string
}

/** What one running server knows and was sent; it ends with the server. */
export class Store {
  readonly accounts = new Map(users.map((user) => [user.code, new Account(user)]))
  readonly files = new Map<string, StoredFile>(billFiles.map((file) => [file.guid, file]))
  readonly contacts = new Contacts(() => this.recordsOf(customer))
  readonly mail = new MailArchive(this.files, this.contacts)
  readonly chat = new Chat(this.accounts, this.files)
  readonly messages = new MessageBox((module) => this.recordsOf(module))
  readonly agenda = new Agenda(this.messages)
  private readonly contactReminders = new ContactReminders(this.messages, () =>
    this.recordsOf(contactInfo),
  )
  readonly feedback: Feedback[] = []
  readonly approvalLog: ApprovalLogEntry[] = []
  readonly operationLog: OperationLogEntry[] = []
  deviceBindings = structuredClone(deviceBindings)
  readonly dictionaries = makeDictionaries(
    () => this.recordsOf(customer),
    () => this.recordsOf(product),
  )
  readonly forms = makeForms()
  /** What the app is told when it looks for an upgrade. */
  newestAppVersion = packageInfo.version
  /** Milliseconds from a sign-in to the expiry of its token. */
  tokenLifetime = 24 * hour
  /** The pictures of goods that only their bills have. */
  goodsPictures: Record<string, unknown>[] = []
  /** The products in the shopping boxes of users and in task boxes. */
  readonly productBoxes = new Map<string, Set<number>>()
  /** The customers that users have marked for themselves: "0" in common use, "1" followed. */
  customerMarks: { user: string; cust_id: number; kind: '0' | '1' }[] = []
  readonly customerShares = new CustomerShares()
  readonly followUps = new TrackedRecords(() => this.recordsOf(sale).all)
  readonly stock = new Stock((module) => this.recordsOf(module))
  private records = new Map<BillModule, ModuleRecords>()
  private sessions = new Map<string, { account: Account; expiresAt: number }>()

  recordsOf(module: BillModule): ModuleRecords {
    const known = this.records.get(module)
    if (known) return known
    const records = this.makeRecords(module)
    records.isSharedWith = (user, row) => this.customerShares.shows(user, module, row)
    this.records.set(module, records)
    return records
  }

  private makeRecords(module: BillModule): ModuleRecords {
    const { remaining } = module
    if (module === customer) return new CustomerRecords(module, this.recordsOf(contactInfo))
    if (module === storage) {
      return new StockRecords(module, () => this.stock.entries, this.recordsOf(product))
    }
    if (!remaining) return new ModuleRecords(module)
    const records: ModuleRecords = new ModuleRecords(module, () =>
      remainingOf(records, remaining, this.leftBy(remaining.later)),
    )
    return records
  }

  /**
   * Works out what the bills of some modules have left of goods, or of what comes in their place. `within`: of that comes no
   * more than these modules have left of it for the contract.
   */
  leftBy(
    modules: ModuleId[] = [],
    inPlace?: InPlace,
    within?: ModuleId[],
  ): (goods: Row[]) => Row[] {
    const leftOf = leftBy(this.recordsOfAll(modules), this.followersOf)
    if (!inPlace) return leftOf
    const products = this.recordsOf(product)
    const leftInPlace = (goods: Row[]) =>
      leftOf(goods.flatMap<Row>((row) => inPlace(row, partsOf(products, row))))
    if (!within) return leftInPlace
    const leftOfContract = this.leftBy(within, inPlace)
    return (goods: Row[]) =>
      goods.flatMap((row) => {
        const sold = this.soldGoodsOf(row)
        if (!sold) return leftInPlace([row])
        const open = leftOfContract([sold])
        return leftInPlace([row]).flatMap((own) => {
          const same = open.filter((other) => articleOf(other) === articleOf(own))
          return atMost(own, sumOf(same, 'goodsnum'))
        })
      })
  }

  /** What the bills of some modules that have taken goods hold in another table. */
  takenWith(table: string, goods: Row[], modules: ModuleId[] = []) {
    return rowsOfTakers(table, goods, this.recordsOfAll(modules), this.followersOf)
  }

  private readonly followersOf = ({ module }: ModuleRecords) =>
    this.recordsOfAll(takersFrom(module))

  /** The goods of a contract that others have come from. */
  private soldGoodsOf({ contractid, sourceguid }: Row) {
    const contracts = this.recordsOf(sale)
    const contract = contracts.find(Number(contractid))
    const goods = contract ? contracts.rowsOf('product', contract) : []
    return goods.find(({ recguid }) => recguid === sourceguid)
  }

  private recordsOfAll(modules: ModuleId[]) {
    return modules.flatMap((id) => moduleOf(id) ?? []).map((module) => this.recordsOf(module))
  }

  /** Sends what is due; a real server does so by itself. */
  remind() {
    this.agenda.remind()
    this.contactReminders.remind()
  }

  /** Where an upload lies. */
  addressesOf(guid: unknown) {
    const place = `${this.files.get(`${guid}`)?.kind ?? 1}/${guid}`
    return { url: `/file/download/${place}`, thumb_url: `/file/thumb/${place}` }
  }

  issueToken(account: Account): { token: string; expiresAt: number } {
    const token = randomBytes(24).toString('hex')
    const expiresAt = Date.now() + this.tokenLifetime
    this.sessions.set(token, { account, expiresAt })
    return { token, expiresAt }
  }

  get tokens() {
    return [...this.sessions.keys()]
  }

  expireTokens() {
    for (const session of this.sessions.values()) session.expiresAt = Date.now() - 1
  }

  /** As a restart does. */
  forgetTokens() {
    this.sessions.clear()
  }

  /** The user of a token that is still good for requests. */
  findCaller(token: string): Account {
    return this.findSession(token, Date.now())
  }

  /** The user of a token that may be exchanged: also one that expired not long ago. */
  findRenewable(token: string): Account {
    return this.findSession(token, Date.now() - renewalPeriod)
  }

  private findSession(token: string, earliestExpiry: number): Account {
    if (!token) throw new Refusal(401, { zh: '请先登录', en: 'Please sign in first' })
    const session = this.sessions.get(token)
    if (!session) {
      throw new Refusal(401, {
        zh: '登录已失效，请重新登录',
        en: 'Your sign-in is not valid, please sign in again',
      })
    }
    if (session.expiresAt <= earliestExpiry) {
      throw new Refusal(401, {
        zh: '登录已过期，请重新登录',
        en: 'Your sign-in has expired, please sign in again',
      })
    }
    return session.account
  }
}
