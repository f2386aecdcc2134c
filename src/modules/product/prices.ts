import { hasUserRight } from '@/bills/rights'

/** To see what a product costs the company, and what its customers pay. */
const COSTS_RIGHT = 50121
const SALES_PRICES_RIGHT = 50122

const priceRights: Readonly<Record<string, number>> = {
  costprice: COSTS_RIGHT,
  buyprice: COSTS_RIGHT,
  stockprice: COSTS_RIGHT,
  fobprice: SALES_PRICES_RIGHT,
}

/** Whether the user may not see a price of a product or a specification. */
export const isSecretPrice = (fieldName: string) =>
  fieldName in priceRights && !hasUserRight(priceRights[fieldName])

export const hasSecretPrices = () => Object.keys(priceRights).some(isSecretPrice)

/** What suppliers ask for is a cost, whatever the server calls the field. */
export const isSecretPurchasePrice = (fieldName: string) =>
  fieldName.endsWith('price') && !hasUserRight(COSTS_RIGHT)
