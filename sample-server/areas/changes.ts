// What can happen to a bill that is under way: a request to change it, another user who carries it out.
import { logTypes, writeLog } from '../bills/operation-log.ts'
import { findUser, hasRight, mayEdit, refuse, seenOwners } from '../bills/rights.ts'
import { call, existing, Refusal, type Area } from '../calls.ts'
import { billModules } from '../data/modules/index.ts'
import type { BillModule, Row } from '../data/modules/module.ts'
import { sale } from '../data/modules/sale.ts'
import type { Store } from '../store.ts'
import { findRecord } from './bills.ts'

const executorRight = 170017

/** What the log calls the answers to why and how a bill is changed. */
const changeTexts = {
  chgreason: '变更原因',
  chgterm: '变更条款',
  chgpterm: '变更前内容',
  chgnterm: '变更后内容',
}

/** The field in which a bill counts how often it was changed on the way. */
export const changeCountOf = ({ module }: BillModule) =>
  ['production', 'purchase', 'task'].includes(module) ? 'chtimes' : 'chgno'

export default (store: Store): Area => {
  const area: Area = {
    'sale/executor': call(
      { idlist: 'text', opcode: 'text', assigntype: 'text' },
      ({ body, account: { user } }) => {
        const records = store.recordsOf(sale)
        // The whole text becomes one number, so idlist has to hold a single id: '4,5' would give
        // NaN.
        const row = findRecord(records, user, Number(body.idlist))
        const { code: opcode, name: opname } = findUser(body.opcode)
        const contract = existing(row, `合同 ${body.idlist}`, `contract ${body.idlist}`)
        // Seeing the contract isn't enough, as findRecord also lets through records that are
        // shared. The user needs the right itself, and the present owner must be among the owners
        // he sees.
        if (!hasRight(user, executorRight) || !seenOwners(user, sale)(contract.opcode)) refuse()
        // Code and name are replaced together, from the same user, so that they can't disagree.
        records.put({ ...contract, opcode, opname })
        return true
      },
    ),
  }

  // Modules without boxes get neither of these two routes.
  for (const module of billModules.filter(({ boxes }) => boxes.length)) {
    const records = store.recordsOf(module)
    const countField = changeCountOf(module)
    // approvestatus is turned into a text first, so 2 and '2' both count; execstatus has to be the
    // text '1'.
    const isRunning = (row: Row | undefined) =>
      !!row && ['2', '3'].includes(`${row.approvestatus}`) && row.execstatus === '1'

    area[`${module.module}/apply-can-change`] = call(
      { bill_id: 'integer' },
      ({ body, account, language }) => {
        const row = findRecord(records, account.user, body.bill_id)
        // A missing record, a missing count and a count of 0 all mean that there is nothing to
        // ask.
        if (!row?.[countField]) return { is_pop: false }
        const number = row[module.numberField]
        const question = {
          zh: `${number} 已变更过，是否再次变更？`,
          en: `${number} has been changed before. Change it again?`,
        }
        return { is_pop: true, msg: question[language] }
      },
    )

    // The bill is a draft again, and counts its changes.
    area[`${module.module}/apply-change`] = call(
      {
        editmode: 'integer',
        moduleid: 'integer',
        billid: 'integer',
        billno: 'text?',
        chgno: 'integer?',
        chgdate: 'text?',
        chgopname: 'text?',
        chgreason: 'text?',
        chgterm: 'text?',
        chgpterm: 'text?',
        chgnterm: 'text?',
        opcode: 'text?',
        opname: 'text?',
      },
      ({ body, account: { user } }) => {
        const row = findRecord(records, user, body.billid)
        if (!row || !mayEdit(user, module, row) || !isRunning(row)) {
          throw new Refusal(
            409,
            { zh: '只能变更执行中的单据', en: 'Only a bill in progress can be changed' },
            {},
          )
        }
        // Comes before the write, so that a bill whose check throws stays as it was.
        store.stock.check(records, { before: row })
        // The count is taken from the record, not from chgno in the request. A bill that was never
        // changed goes from nothing to 1, and a stored '2' becomes 3.
        const count = Number(row[countField] ?? 0) + 1
        // These two statuses also make isRunning false, so sending the same request again is
        // refused with 409 and the change isn't counted twice.
        records.put({ ...row, approvestatus: '0', execstatus: '0', [countField]: count })
        const answers: Row = body
        // Answers that are missing or empty leave no line. A chgreason of 'price' alone gives the
        // log '变更原因：price'; more answers follow on lines of their own, in the order of
        // changeTexts.
        const told = Object.entries(changeTexts).flatMap(([name, caption]) =>
          answers[name] ? `${caption}：${answers[name]}` : [],
        )
        const log = told.join('\r\n')
        writeLog(store, module, user, { bill_id: body.billid, type: logTypes.change, log })
        return { [countField]: count }
      },
    )
  }
  return area
}
