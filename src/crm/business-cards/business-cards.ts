/*
 * Turns a photographed business card into the form of a new customer. A scan asks how many cards
 * the company has left, sends the picture to the server for reading, and sorts the named pieces
 * that come back into the fields of a customer and at most one contact. The two ways in differ in
 * when they ask: `startBusinessCardScan` before the scan page opens, `businessCardTab` after the
 * picture is taken. Both end in `recognizeBusinessCard`, which hands back a function that opens
 * the form.
 */
import { isJsonMap, listMaps, textOf } from '@/core/json'
import { debugLog } from '@/core/log'
import { readJsonMap, refusal } from '@/core/requests'
import { currentSession } from '@/core/session'
import { isTextOfKey, translateKey } from '@/core/translations'
import { openScanPage, type ScanTab } from '@/scan/open'
import { showCenteredToast, showErrorToast } from '@/ui/overlay'
import { runJob } from '@/ui/overlay/job'
import { waitForResult } from '@/ui/overlay/run-operation'
import { openCustomerWith } from '../open-customer'

/** What a card says, piece by piece, each under its name. */
interface CardItem {
  name: string
  value: string
}

const cardTab = (handler: ScanTab['handler']): ScanTab => ({
  title: translateKey('public.scan_card'),
  kind: 'card',
  handler,
})

/** The company pays for a number of cards; says so when they are used up. */
async function mayScanBusinessCards() {
  const answer = await currentSession().loadData('common/check-ocr')
  // No answer at all lets the scan go on. An answer without a limit counts as -1 and is refused
  // like 0.
  if (!answer || Number(answer.limit ?? -1) > 0) return true
  showErrorToast(
    translateKey('customer.business_card_scans_exhausted') +
      translateKey('public.comma') +
      translateKey('customer.please_contact_the_administrator'),
  )
  return false
}

/** Photographs a card and begins a new customer with what it says. */
export async function startBusinessCardScan() {
  if (!(await waitForResult(mayScanBusinessCards))) return
  await openScanPage({ tabs: [cardTab(({ file }) => recognizeBusinessCard(file))] }).catch(debugLog)
}

/** The same beside other things to scan: there the user has taken the picture before anybody asked. */
export const businessCardTab = () =>
  cardTab(async ({ file }) => {
    // Without a picture nothing is asked, and `recognizeBusinessCard` just tells that there is no
    // result.
    if (!file || (await mayScanBusinessCards())) return recognizeBusinessCard(file)
  })

async function recognizeBusinessCard(picture: File | undefined) {
  if (!picture) return showCenteredToast(translateKey('common.result_empty'))
  const text = `${translateKey('customer.identifying')},${translateKey('customer.please_wait')}...`
  const items = await runJob(text, ({ signal }) => readCard(picture, signal))
  // An empty list passes this, being truthy; only a job that gave nothing ends here.
  if (!items) return
  // The user can read what the server couldn't.
  if (!items.length) showCenteredToast(translateKey('common.result_empty'))
  return () => openCustomerWith(readCardValues(items))
}

async function readCard(picture: File, signal: AbortSignal): Promise<CardItem[]> {
  const parts = [{ name: 'upload', fileName: picture.name, content: picture }]
  const response = await currentSession().postMultipart('common/ocr', parts, { signal })
  const { err_code, err_msg, result } = readJsonMap(response)
  if (err_code) throw refusal(textOf(err_msg))
  const card = isJsonMap(result) ? result.Response : undefined
  if (!isJsonMap(card)) throw refusal(translateKey('common.result_empty'))
  return listMaps(card.BusinessCardInfos)
    .map(({ Name, Value }) => ({ name: textOf(Name), value: textOf(Value) }))
    .filter(({ value }) => value)
}

/** What of a card goes into the fields of a customer and of his first contact. */
export function readCardValues(items: readonly CardItem[]) {
  const valuesOf = (...keys: string[]) =>
    items.filter(({ name }) => keys.some((key) => isTextOfKey(name, key))).map(({ value }) => value)
  // Goes key by key, so a position stands before an English job title even if the card has them
  // the other way round, whereas `valuesOf` with several keys keeps the order of the card.
  const textFor = (...keys: string[]) => keys.flatMap((key) => valuesOf(key)).join(';')

  const names = valuesOf('customer.name')
  const englishNames = valuesOf('customer.english_name')
  // The first of these with a value names the customer, so an English company goes before a
  // Chinese one. A card with only 'Li Wei' gives a customer 'Li Wei', who is his own contact too.
  const called = [
    valuesOf('customer.english_company'),
    valuesOf('customer.company'),
    names,
    englishNames,
  ]
  const reachedBy = {
    linktel: textFor('customer.telephone'),
    linkfax: textFor('customer.fax'),
    linkmobile: textFor('customer.cell_phone'),
    linkemail: textFor('customer.mail'),
    linkmsn: textFor('customer.msn'),
    linkqq: textFor('customer.qq'),
  }
  const linkname = [...names, ...englishNames].join(';')
  // A headship alone makes no contact: there has to be a name or a way to reach him.
  const hasContact = linkname || Object.values(reachedBy).some(Boolean)
  const headship = textFor('customer.position', 'customer.english_jobs')
  return {
    customer: {
      custname: called.find((texts) => texts.length)?.join(' ') ?? '',
      address: valuesOf('customer.address', 'customer.english_address').join('\n'),
      zipcode: textFor('customer.post_code'),
      accountno: textFor('customer.company_account'),
    },
    contacts: hasContact ? [{ linkname, headship, ...reachedBy }] : [],
  }
}
