/*
 * Checks the chain that turns address text into recipients and back, and the filling of template
 * placeholders. splitMailAddressList cuts a text into entries, parseNamedMailAddress makes a name
 * and an address of each, and the recipient helpers filter, merge and write what comes out. The
 * tables hold one awkward input per row, so a changed separator or quote rule shows up as a single
 * failing case. Only the suggestion test needs a current session, since findAddressSuggestions
 * asks the server through it.
 */
import { expect, it } from 'vitest'
import { login, setCurrentSession, UserSession } from '@/core/session'
import { connectSampleServer } from '../../../tests/unit/sample-server.ts'
import {
  bareAddresses,
  parseNamedMailAddress,
  splitMailAddressList,
  type MailAddress,
} from '../mime/addresses'
import {
  addNewRecipients,
  findAddressSuggestions,
  isPlausibleMailAddress,
  nameRecipients,
  readRecipients,
  splitEmailAddresses,
  takeTypedRecipients,
  writeRecipients,
} from './recipients/recipients'
import { fillProductPlaceholders, fillTemplatePlaceholders } from './templates/placeholders'

it.each([
  ['"Li, Anna" <a@b.example>;c@d.example', ['"Li, Anna" <a@b.example>', 'c@d.example']],
  ['a@b.example,,\n c@d.example\n', ['a@b.example', 'c@d.example']],
  ['O\'Brien <o@b.example>;"O\'Hara, Pat" <p@b.example>;c@d.example', 3],
  ['"open a@b.example; c@d.example', 2],
  ['Chris\' <c@d.example>;Ann\' <a@b.example>;5" pipes <p@b.example>;6" pipes <q@b.example>', 4],
  ['王伟，采购 <w@x.example>；a@b.example、c@d.example', 3],
  ['a@b.example c@d.example/e@f.example', ['a@b.example', 'c@d.example', 'e@f.example']],
  ['boss@b.example Sales <trap@d.example>', 1],
  [null, []],
])('splits %j', (text, items) => {
  const found = splitMailAddressList(text)
  // A number checks only how many entries come out, an array also their exact text.
  expect(typeof items === 'number' ? found.length : found).toEqual(items)
})

// The address in the closing brackets wins over one inside the quoted name. Brackets in the wrong
// order, as in 'a> <b', name no address, so the whole text stays as it is. The mark U+202E, which
// turns the reading direction, drops out of the name.
it.each([
  ['Anna Li <a@b.example>', { name: 'Anna Li', address: 'a@b.example' }],
  ['"Anna" < a@b.example >', { name: 'Anna', address: 'a@b.example' }],
  ['a@b.example', { name: '', address: 'a@b.example' }],
  [
    '"Boss <boss@company.example>" <trap@b.example>',
    { name: 'Boss <boss@company.example>', address: 'trap@b.example' },
  ],
  ['a> <b', { name: '', address: 'a> <b' }],
  ['王伟 wang@x.example', { name: '王伟', address: 'wang@x.example' }],
  ['hans@b.example。', { name: '', address: 'hans@b.example' }],
  ['mailto:hans@b.example', { name: '', address: 'hans@b.example' }],
  ['Ann <mailto:Ann@b.example>', { name: 'Ann', address: 'Ann@b.example' }],
  ["'ann@b.example'", { name: '', address: 'ann@b.example' }],
  ['josé@b.example', { name: '', address: 'josé@b.example' }],
  ['(HK) Li <a@b.example>', { name: '(HK) Li', address: 'a@b.example' }],
  ['Li, Anna, a@b.example', { name: 'Li, Anna', address: 'a@b.example' }],
  ['"Li" (a@b.example)', { name: 'Li', address: 'a@b.example' }],
  ['Li [mailto:a@b.example]', { name: 'Li', address: 'a@b.example' }],
  ['\u202Ennah <a@b.example>', { name: 'nnah', address: 'a@b.example' }],
])('reads %j', (text, entry) => {
  expect(parseNamedMailAddress(text)).toEqual(entry)
})

it('answers whom a sender is, not whom his name tells of', () => {
  const sender =
    '"Boss <boss@company.example>, Sales" <trap@b.example>;Li, Anna <a@b.example>\nc@d.example'
  const addresses = splitEmailAddresses(sender).map(({ address }) => address)
  expect(addresses).toEqual(['trap@b.example', 'a@b.example', 'c@d.example'])
})

it('writes recipients so that they can be read again, and names nobody twice', () => {
  // 'Anna' is the name for entries that bring none, so "x" keeps his own.
  const recipients = splitEmailAddresses('a@b.example;"x" <c@d.example>', 'Anna')
  addNewRecipients(recipients, [
    { name: 'again', address: 'A@B.example' },
    { name: 'Li, "Bo"', address: 'bo@li.example' },
  ])
  const text = writeRecipients(recipients)
  // Quotes inside a name are removed because the name is written in quotes itself; these keep the
  // comma of "Li, Bo" from parting it when the text is read again.
  expect(text).toBe('"Anna" <a@b.example>;"x" <c@d.example>;"Li, Bo" <bo@li.example>')
  expect(readRecipients(`${text};A@b.example`)).toHaveLength(3)
  expect(bareAddresses(text)).toEqual(['a@b.example', 'c@d.example', 'bo@li.example'])
})

it('calls a contact by his name where only his address was handed over', () => {
  const recipients = readRecipients('Anna@li.example;"Bo" <b@li.example>;c@li.example')
  nameRecipients(recipients, 'Anna Li', 'a@li.example;anna@li.example;b@li.example')
  expect(recipients.map(({ name }) => name)).toEqual(['Anna Li', 'Bo', ''])
})

it.each([
  ['a@b.cc', true],
  ['aa@b.c', false],
  ['@bbb.cc', false],
  ['anna', false],
  ['a.b@cccc', false],
])('takes %j for an address: %s', (text, isAddress) => {
  expect(isPlausibleMailAddress(text)).toBe(isAddress)
})

it('takes what was pasted for as many people as it names', () => {
  const text =
    'Anna Li <anna@li.example>; bo@li.example / cy@li.example  nobody, "d@li" <dan@li.example>'
  const pasted: MailAddress[] = []
  expect(takeTypedRecipients(pasted, text)).toBe('')
  const addresses = pasted.map(({ address }) => address)
  expect(addresses).toEqual(['anna@li.example', 'bo@li.example', 'cy@li.example', 'dan@li.example'])
  const typed: MailAddress[] = []
  const list = '李明<li@li.example>；eva@li；王，芳 <wang@li.example>、bo@li.example'
  // eva@li has no dot after its @, so it comes back as text while the others around it are added.
  expect(takeTypedRecipients(typed, list)).toBe('eva@li')
  expect(typed).toEqual([
    { name: '李明', address: 'li@li.example' },
    { name: '王, 芳', address: 'wang@li.example' },
    { name: '', address: 'bo@li.example' },
  ])
})

it('offers each address of those whom the server finds, and nobody without one', async () => {
  const server = await connectSampleServer()
  // The login has to come first, because the search runs on the current session.
  setCurrentSession(await login('demo123', 'demo'))
  const result = [
    { name: 'Anna', email: 'a@li.example;anna@li.example' },
    { name: 'Ann', email: null },
  ]
  // Two addresses in one email field become two suggestions under the same name; the null of Ann
  // becomes none.
  server.disturb('mail/find-address', { body: JSON.stringify({ err_code: 0, result }) })
  expect(await findAddressSuggestions('ann')).toEqual([
    { name: 'Anna', address: 'a@li.example' },
    { name: 'Anna', address: 'anna@li.example' },
  ])
})

it('fills templates with data, which stays text', () => {
  const user = new UserSession({ host: 'erp.example', port: 80 })
  user.e_name = 'Jenny'
  const data = {
    recipients: [{ name: 'Anna <Li>', address: 'a@b.example' }],
    customer: { name: 'Tom & Co' },
    contact: {},
    user,
  }
  // The ids vary in case on purpose. A button with an unknown id vanishes together with its text,
  // and LinkTel leaves nothing because the contact is empty.
  const html =
    '<img src="/file/download/1"><BUTTON id=_XelunTONAME>x</BUTTON>, <BUTTON id=_xelunCUSTNAME>\n</BUTTON>|' +
    '<BUTTON id=_XelunLinkTel></BUTTON>|<BUTTON id=other>y</BUTTON>|<BUTTON id=_XelunCURSOR></BUTTON>'
  // Names from the data are escaped, but the last argument is HTML and replaces the cursor button
  // as it is. The image path gets the host and port of the session.
  expect(fillTemplatePlaceholders(html, data, '<b>here</b>')).toBe(
    '<img src="http://erp.example:80/file/download/1"><span class="zarn_toname">Anna &lt;Li></span>, Tom &amp; Co|||<b>here</b>',
  )

  const product = { name: 'Mug', picture: 'g1|g2' }
  const template =
    '<BUTTON class=f id=Name#Text>n</BUTTON><BUTTON class=f id=picture#GUID>p</BUTTON>'
  // Of the pictures 'g1|g2' only the first is shown.
  expect(fillProductPlaceholders(template, product, user)).toBe(
    'Mug<img src="http://erp.example:80/file/download/501/g1" alt="No Product Image" />',
  )
  // A picture that is null leaves nothing, whereas a field that the product lacks altogether keeps
  // the text of its button, hence 'np' below.
  expect(fillProductPlaceholders(template, { name: 'Mug', picture: null }, user)).toBe('Mug')
  expect(fillProductPlaceholders(template, {}, user)).toBe('np')
})
