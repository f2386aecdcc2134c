/*
 * Signs in with prepared exchange rates and follows a rate that stays empty on a bill. Where the
 * form requires it, the contract is invalid. Where it doesn't, saving goes on, and an error is
 * shown only if the field is visible.
 */
import { expect, test } from 'vitest'
import { login, startSignedInSession } from '@/core/session'
import purchase from '@/modules/purchase'
import sale from '@/modules/sale'
import { overlay } from '@/ui/overlay'
import { choose, editBill, fieldOf, fillContract } from '../../../tests/unit/edited-bill.ts'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'

const server = await connectSampleServer()

async function signInWithRates(...result: object[]) {
  // The answer must be in place before the session starts, or signing in could read the server's
  // usual rates.
  server.disturb('common/change-rate', { body: JSON.stringify({ err_code: 0, result }) })
  await startSignedInSession(await login('demo123', 'demo'))
}

// Unlike null and 0, the text `0.00` is truthy, so a plain truth test would take it for a rate.
test.each([null, 0, '0.00'])(
  'a currency whose rate nobody has set (%j) leaves the rate of a contract empty, and says so',
  async (exchangerate) => {
    await signInWithRates({ currencyid: 2, changecurrencyid: 1, exchangerate })
    const page = await editBill(sale)
    const { head } = page
    fieldOf(head, 'exchangerate').required = true
    await fillContract(page)
    await head.settle()
    expect(head.findInvalidField()?.field_name).toBe('exchangerate')
    expect(fieldOf(head, 'exchangerate').value).toBeUndefined()
  },
)

test.each([
  ['tells the user', true, 'error'],
  ['concerns nobody where it is hidden', false, undefined],
])(
  'a rate that the form does not require keeps no purchase from being saved, and %s',
  async (_, is_visible, look) => {
    await signInWithRates({ currencyid: 3, changecurrencyid: 1, exchangerate: 8.1 })
    const { head } = await editBill(purchase)
    const rate = fieldOf(head, 'usdrate')
    rate.is_visible = is_visible
    // Clears what opening the bill may have shown, so that the look checked below comes from
    // choosing the currency.
    overlay.hide()
    await choose(head, 'moneykind', 'EUR')
    await head.settle()
    expect(overlay.content?.look).toBe(look)
    await head.runBeforeSaveHooks()
    expect([rate.value, rate.message]).toEqual([undefined, undefined])
  },
)
