// What the bills have in common with which goods leave the country: plan, shipment, declaration, settlement and invoice.
import { watch } from 'vue'
import { textOf } from '@/core/json'
import type { Bill } from '@/bills/model/bill'
import type { EditRules } from '@/bills/model/edit-rules'
import type { FieldSources } from '@/bills/model/field-rule'
import { contractRules, followContracts } from './contracts'
import { costParts } from './parts'
import {
  currentTime,
  customerChoice,
  customsCodeChoice,
  draftFields,
  operatorFields,
  type CustomerChoice,
} from './trade-rules'

interface ShippingHead extends CustomerChoice {
  /** The day that a new bill is made for, which begins as today. */
  date: string
  /** What follows from the currency: fields, and the currencies that they are rates to. */
  rates: FieldSources
}

export function shippingHead({ date, rates, ...choice }: ShippingHead) {
  const customer = customerChoice({ contactTexts: { linkemail: 'email' }, ...choice })
  return {
    fields: { ...operatorFields, ...customer.fields },
    presets: { ...draftFields, [date]: { valueIfEmpty: currentTime } },
    rules: {
      ...customer.rules,
      ...contractRules,
      moneykind: { rates },
    },
    follow: followContracts,
  } satisfies EditRules
}

/** How goods follow the customs code while they are still to be shipped. */
export const shippedCodeRules = customsCodeChoice({
  code: 'cdhsno',
  name: 'cdhsname',
  englishName: 'cdhsename',
  unit: 'cdhsunit',
  tax: 'cdaddrate',
  drawback: 'cdbackrate',
})

/** The same for goods on papers for the customs and the tax office. */
export const declaredCodeRules = customsCodeChoice({
  code: 'hscode',
  name: 'billgoodsname',
  englishName: 'billgoodsename',
  unit: 'goodsunit',
  tax: 'addrate',
  drawback: 'backrate',
})

/** The contracts that the goods of a bill come from, by their numbers. `field`: where rows keep these. */
function contractsOfGoods(bill: Bill, field: string) {
  const goods = bill.goods?.recordsOf() ?? []
  const numbered = goods.filter((row) => !!row[field])
  return new Map(numbered.map((row) => [textOf(row[field]), textOf(row.salecontractid)]))
}

/** A fee belongs to one of the contracts that the goods come from. */
export const feeOfContract = (field: string): EditRules => ({
  prepare(row, { bill }) {
    if (!bill.goods) return
    row.findFormField('contractno')?.redefine({ editorType: 'etSelectValue', dict_name: '' })
  },
  rules: {
    contractno: {
      run({ field: { value } }, { bill, fill }) {
        if (!bill.goods) return
        const ids = contractsOfGoods(bill, field)
        fill({ contractid: ids.get(textOf(value)) })
      },
    },
  },
  follow(row, { bill }) {
    if (!bill.goods) return
    const offer = (numbers: string[]) => {
      const contract = row.findFormField('contractno')
      if (contract) contract.options = numbers.map((text) => ({ key: text, text }))
    }
    watch(() => [...contractsOfGoods(bill, field).keys()], offer, { immediate: true })
  },
})

/** What the shipping of goods costs. `contract`: where the goods keep the number of theirs. */
export function shippingCosts(costKey: string, feeKey: string, contract: string) {
  const { fee, ...costs } = costParts(costKey, feeKey)
  return { ...costs, fee: { ...fee, rows: feeOfContract(contract) } }
}
