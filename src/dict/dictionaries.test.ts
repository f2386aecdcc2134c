/*
 * Runs the dictionary cache, the pickers built on it and the reading of kept choices against one
 * sample server shared by the whole file. A test usually signs in through signIn, which empties
 * the request log, and then steers the server either by changing a stored dictionary or by laying
 * a disturbance over a path. It checks both what the cache or picker ends up holding and which
 * requests reached the server. A disturbance holds until disturb is called with the path alone,
 * and changed rows stay until they are put back, so what one test leaves behind is met by the
 * next.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { computed } from 'vue'
import { deleteLocalDatabaseFile } from '@/core/database'
import { currentSession, login, startSignedInSession } from '@/core/session'
import { panels } from '@/ui/dialogs/panels'
import { customers } from '../../sample-server/data/customers.ts'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { backgroundWrites } from '@/core/database/background-writes'
import { DictionaryDefinition, toShownCaptions, type DictionaryItem } from './dictionary'
import { dictionaryCache } from './dictionary-cache'
import { DictionaryStore } from './dictionary-store'
import { pickDictionaryItems } from './picker'
import { DictionaryPicker } from './picker/dictionary-picker'
import { readModuleParameter, readSystemOption } from './system-options'
import { MemberPicker, type MemberPickerOptions } from './users/member-picker'
import type { OrganizationUser } from './users/organization'
import type { OrganizationNode } from './users/organization-tree'

/**
 * Awaited while the module loads, so the connection stands before the first test runs. Its stored
 * dictionaries, disturbances and request log are common to the tests below.
 */
const server = await connectSampleServer()

/**
 * Calling this again within a test plays the part of a restart: the session is new, while the
 * local database still has what was kept before.
 */
async function signIn(userName = 'demo') {
  await startSignedInSession(await login('demo123', userName))
  // The sign-in itself looks for the user's code.
  server.requests.length = 0
  // Comes after the log is emptied, so that the requests the refresh itself makes are counted. The
  // test about moved versions relies on seeing them.
  await dictionaryCache().refreshDictionaryList()
}

/**
 * Gives the bodies in order of arrival, as a snapshot of this moment. A test that waits for a
 * request therefore has to call it again on each try.
 */
const requestsTo = (path: string) =>
  server.requests.filter((request) => request.path === path).map(({ body }) => body)

/**
 * Hands out the server's own object, not a copy, so that setting `version` or `rows` on it changes
 * what the server tells from then on. The name must match to the letter.
 */
const stored = (name: string) => {
  const found = server.store.dictionaries.find((dictionary) => dictionary.name === name)
  if (!found) throw new Error(name)
  return found
}

/**
 * Wraps the result in the envelope of a successful answer. It replaces an earlier disturbance of
 * the same path and stays until `server.disturb(path)` lifts it.
 */
function answer(path: string, result: unknown) {
  server.disturb(path, { body: JSON.stringify({ err_code: 0, err_msg: '', result }) })
}

const keysOf = (items: readonly DictionaryItem[]) => items.map(({ key }) => key)

/**
 * Goes through the cache as the program does, and waits for `start`, so the first items are there
 * when the picker is returned.
 */
async function openDictionary(name: string, options = {}) {
  const dictionary = await dictionaryCache().loadDictionary(name)
  if (!dictionary) throw new Error(name)
  const picker = new DictionaryPicker({ dictionary, ...options })
  await picker.start()
  return picker
}

/**
 * Signs in anew before loading, so that rows, versions and answers which a test has changed
 * beforehand are taken up.
 */
async function openUsers(options: MemberPickerOptions, userName?: string) {
  await signIn(userName)
  const picker = new MemberPicker(options)
  await picker.load()
  return picker
}

it('takes up a dictionary that the server names in other letters', async () => {
  await signIn()
  // The answer says DICTCOLOR where DictColor was asked for. One item in the result shows that the
  // two were matched without regard to case.
  answer('dictionary/get', { DICTCOLOR: [{ key_field: '1', value_field: '红色' }] })
  const colours = await dictionaryCache().loadDictionary('DictColor')
  server.disturb('dictionary/get')
  expect(colours?.items).toHaveLength(1)
  // Writes to the local database go on behind the caller. They have to end before the file is
  // deleted, or a late one would still be at work on it.
  await backgroundWrites()
  await deleteLocalDatabaseFile(currentSession().databaseName)
})

it.each([
  ['failed', { status: 500 }],
  ['was answered with nothing', { body: '{"err_code":0,"result":null}' }],
])('has what formulas reckon with, also where the first request %s', async (_, disturbance) => {
  // Only the sign-in meets the disturbance. Afterwards a request for no names at all must be
  // enough to bring DictSysOption, since the caller does not ask for it by name.
  server.disturb('dictionary/list', disturbance)
  await signIn()
  server.disturb('dictionary/list')
  await dictionaryCache().loadDictionaries([])
  const options = dictionaryCache().getCachedDictionary('DictSysOption')
  expect(options?.getDictionaryValueByKey('12')).toBe('2')
  await backgroundWrites()
  await deleteLocalDatabaseFile(currentSession().databaseName)
})

describe('the dictionaries on the device', () => {
  beforeEach(async () => {
    await signIn()
    // Other letters, a name given twice and an empty name go in together. The tests below then
    // find the same dictionaries under yet other spellings.
    await dictionaryCache().loadDictionaries(['dictcurrency', 'DictNumUnt', 'DICTNUMUNT', ''])
    server.requests.length = 0
  })
  // The file goes after each test, so that the next one starts with nothing kept on the device.
  afterEach(async () => {
    await backgroundWrites()
    await deleteLocalDatabaseFile(currentSession().databaseName)
  })

  it('are fetched again after a restart only when their version has moved', async () => {
    const unit = stored('DictNumUnt')
    // The raised version tells the device that its copy is old, and the new rows show that it has
    // really fetched. DictCurrency keeps its version, so its name must be missing from the
    // request.
    unit.version += 1
    unit.rows = () => [{ code: 'NEW', name: '新单位' }]
    await signIn()
    expect(requestsTo('dictionary/get')).toEqual([{ dict_name: ['DictNumUnt'] }])
    expect(dictionaryCache().getCachedDictionary('dictNumUnt')?.items).toEqual([
      { key: 'NEW', value: '新单位', filter: '' },
    ])
    const currencies = dictionaryCache().getCachedDictionary('DictCurrency')
    expect(currencies?.getDictionaryValueByKey('2')).toBe('USD')
  })

  it('are fetched again where the device can no longer read them', async () => {
    // Spied on the prototype, because the cache makes its own store and a test cannot reach that
    // instance. The sign-in must get through the read errors and fetch the entries from the server
    // instead.
    const read = vi.spyOn(DictionaryStore.prototype, 'readDictionaryItems')
    read.mockRejectedValue(new Error('disk I/O error'))
    await signIn()
    read.mockRestore()
    const currencies = dictionaryCache().getCachedDictionary('DictCurrency')
    expect(currencies?.getDictionaryValueByKey('2')).toBe('USD')
  })

  it.each(['dictionary/list', 'dictionary/get'])(
    'serve as they are kept while there is no answer from %s, and no longer',
    async (path) => {
      const unit = stored('DictNumUnt')
      unit.version += 1
      // The rows set in the first run are still on the server when `beforeEach` loads them for the
      // second. A caption that names the path keeps the two apart; with the same one in both, the
      // second run would find it before anything was fetched.
      const label = `after ${path}`
      unit.rows = () => [{ code: 'NEW', name: label }]
      server.disturb(path, { status: 500 })
      await signIn()
      const before = dictionaryCache().getCachedDictionary('DictNumUnt')
      expect(before?.items).not.toEqual([])
      expect(before?.getDictionaryKeyByValue(label)).toBeUndefined()
      // Old entries stand in only where there are some. DictHaven was never loaded here, so its
      // failure reaches the caller, while DictNumUnt gives back the very same object as before.
      await expect(dictionaryCache().loadDictionary('DictHaven')).rejects.toThrow()
      expect(await dictionaryCache().loadDictionary('DictNumUnt')).toBe(before)

      server.disturb(path)
      const units = await dictionaryCache().loadDictionary('DictNumUnt')
      expect(units?.getDictionaryKeyByValue(label)).toBe('NEW')
      // Once the new entries have come, the dictionary counts as up to date, and another load
      // makes no request whatever.
      server.requests.length = 0
      await dictionaryCache().loadDictionary('DictNumUnt')
      expect(server.requests).toEqual([])
    },
  )

  it('are shown as soon as they are here', async () => {
    const caption = computed(() =>
      dictionaryCache().getCachedDictionary('DictStatus2')?.getDictionaryValueByKey('1'),
    )
    // Read once before loading, so that the computed value has been cached as undefined and has
    // noted what it depends on. It can change later only if the cache is reactive, even for a
    // dictionary that was not there at the first read.
    expect(caption.value).toBeUndefined()
    server.store.dictionaries.push({ ...stored('DictStatus'), name: 'DictStatus2' })
    await dictionaryCache().loadDictionary('DictStatus2')
    expect(caption.value).toBe('启用')
  })

  it('are read anew in another language', async () => {
    const captionOf = () =>
      dictionaryCache().getCachedDictionary('DictColor')?.getDictionaryValueByKey('1')
    await dictionaryCache().loadDictionary('DictColor')
    const chinese = captionOf()
    answer('dictionary/get', { DictColor: [{ key_field: '1', value_field: 'Red' }] })
    await dictionaryCache().readAnew()
    expect([!!chinese, captionOf()]).toEqual([true, 'Red'])
    // Next come two answers that lack the dictionary, first among the entries and then in the
    // list. Neither may take away the caption that is already shown, so 'Red' has to outlast both.
    answer('dictionary/get', {})
    await dictionaryCache().readAnew()
    server.disturb('dictionary/get')
    answer('dictionary/list', [])
    await dictionaryCache().readAnew()
    server.disturb('dictionary/list')
    expect(captionOf()).toBe('Red')
  })

  it('are read anew when there is an answer again, also those with whole rows', async () => {
    const colours = await dictionaryCache().loadDictionary('DictColor')
    if (colours) await dictionaryCache().loadFullDictionary(colours)
    server.disturb('dictionary/list', { status: 500 })
    // Must not reject although the list fails. The dictionary is still held with its whole rows,
    // yet the next load has to ask again instead of taking it for current.
    await dictionaryCache().readAnew()
    server.disturb('dictionary/list')
    answer('dictionary/get', { DictColor: [{ key_field: '1', value_field: 'Red' }] })
    const read = await dictionaryCache().loadDictionary('DictColor')
    server.disturb('dictionary/get')
    expect(read?.getDictionaryValueByKey('1')).toBe('Red')
  })

  it('keep the whole rows that are on their way while others ask for the entries', async () => {
    // A sign-in without a list leaves the kept entries in use but still to be checked. That gives
    // the `loadDictionary` below real work to do while the whole rows are under way.
    server.disturb('dictionary/list', { status: 500 })
    await signIn()
    server.disturb('dictionary/list')
    const unit = dictionaryCache().getCachedDictionary('DictNumUnt')
    if (!unit) throw new Error('no units')
    // `hold` keeps the answer back until the returned function is called. The entries are thus
    // loaded from start to end between the request for the whole rows and its answer, and must not
    // undo `isFull`.
    const answerRows = server.hold('dictionary/get-full')
    const loading = dictionaryCache().loadFullDictionary(unit)
    await dictionaryCache().loadDictionary('DictNumUnt')
    server.disturb('dictionary/get-full')
    answerRows()
    await loading
    expect(dictionaryCache().getCachedDictionary('DictNumUnt')?.isFull).toBe(true)
  })

  it('that were on their way when the language changed are read anew, too', async () => {
    const named = (caption: string) => ({
      body: JSON.stringify({
        err_code: 0,
        result: { DictColor: [{ key_field: '1', value_field: caption }] },
      }),
    })
    server.disturb('dictionary/get', { ...named('红色'), delay: 100 })
    const loading = dictionaryCache().loadDictionary('DictColor')
    // The slow request has to be at the server before the answer is switched, or it would get
    // 'Red' as well. The old caption then comes in about 100 ms later, while `readAnew` is
    // running, and must not have the last word.
    await vi.waitFor(() => expect(requestsTo('dictionary/get')).toHaveLength(1))
    server.disturb('dictionary/get', named('Red'))
    await Promise.all([loading, dictionaryCache().readAnew()])
    server.disturb('dictionary/get')
    const colours = dictionaryCache().getCachedDictionary('DictColor')
    expect(colours?.getDictionaryValueByKey('1')).toBe('Red')
  })

  it('are fetched again after a sign-in in another language', async () => {
    await backgroundWrites()
    // A second store on the same database marks the entries as kept in another language, which is
    // how the device looks after a change of language between two sign-ins.
    await new DictionaryStore(currentSession().databaseName).followLanguage('another')
    // Three sign-ins follow. In the first the fetch fails and the old entries go on serving; in
    // the second they are still known to be outdated and are fetched; in the third nothing is left
    // to fetch.
    server.disturb('dictionary/get', { status: 500 })
    await signIn()
    const currencies = dictionaryCache().getCachedDictionary('DictCurrency')
    expect(currencies?.getDictionaryValueByKey('2')).toBe('USD')
    server.disturb('dictionary/get')
    server.requests.length = 0
    await signIn()
    expect(JSON.stringify(requestsTo('dictionary/get'))).toContain('DictNumUnt')
    server.requests.length = 0
    await signIn()
    expect(requestsTo('dictionary/get')).toEqual([])
  })

  it('are asked for once, by however many', async () => {
    const names = ['DictColor', 'DictNowhere']
    // Three callers ask at the same moment, one of them in other letters, and a fourth comes
    // later. A single list request has to serve them all, also for DictNowhere, which brings no
    // entries to remember it by.
    await Promise.all(
      [names, names, ['dictcolor']].map((wanted) => dictionaryCache().loadDictionaries(wanted)),
    )
    await dictionaryCache().loadDictionaries(names)
    expect(requestsTo('dictionary/list')).toEqual([{ dict_name: names }])
  })

  it('are asked for again after the next sign-in where the server has told no entries', async () => {
    // An answer of null is no failure: the load resolves with no items. That emptiness must not be
    // kept beyond the session, or the entries would stay away after the next sign-in.
    server.disturb('dictionary/get', { body: '{"err_code":0,"result":null}' })
    expect((await dictionaryCache().loadDictionary('DictHaven'))?.items).toEqual([])
    server.disturb('dictionary/get')
    await signIn()
    expect((await dictionaryCache().loadDictionary('DictHaven'))?.items).not.toEqual([])
  })

  it('come with their whole rows once, however fast somebody types', async () => {
    const dictionary = await dictionaryCache().loadDictionary('DictHScode')
    if (!dictionary) throw new Error('no dictionary')
    const picker = new DictionaryPicker({ dictionary })
    // `start` and both searches need the whole rows, and none waits for the others. They have to
    // share one request instead of sending three.
    await Promise.all([picker.start(), ...['6', '61'].map((text) => picker.searchDictionary(text))])
    expect(requestsTo('dictionary/get-full')).toHaveLength(1)
    expect(picker.items.length).toBeGreaterThan(0)
  })

  it('keep their entries when the server answers no whole rows', async () => {
    const colours = await dictionaryCache().loadDictionary('DictColor')
    if (!colours) throw new Error('no dictionary')
    // Holds on to the entries from before the call, to compare with afterwards. The last line
    // makes sure that this is not a comparison of two empty lists.
    const { items } = colours
    server.disturb('dictionary/get-full', { body: '{"err_code":0,"result":{"data":[]}}' })
    await dictionaryCache().loadFullDictionary(colours)
    server.disturb('dictionary/get-full')
    expect(colours).toMatchObject({ items, isFull: false })
    expect(items).not.toEqual([])
  })

  it.each([
    ['the list', 'dictionary/list'],
    ['the entries', 'dictionary/get'],
  ])('are not taken for loaded when %s did not come', async (_, path) => {
    server.disturb(path, { status: 500 })
    // A load that failed must leave no mark in the cache, or the next one would answer with an
    // empty dictionary instead of asking again.
    await expect(dictionaryCache().loadDictionary('DictHaven')).rejects.toThrow()
    server.disturb(path)
    await signIn()
    const ports = await dictionaryCache().loadDictionary('DictHaven')
    // With `multiValue` the filter is split at the semicolon and letters do not matter, so 'de;NL'
    // lets through the entries of DE and of NL, in the order of the dictionary.
    expect(
      ports?.filterDictionaryItems('de;NL', { multiValue: true }).map(({ key }) => key),
    ).toEqual(['DEHAM', 'DEBRV', 'NLRTM'])
  })
})

it('reads the numbered settings', async () => {
  await signIn()
  // Option 12 comes back as the number 2, although the dictionary keeps it as the text '2'.
  // Numbers that are not set give 0 for an option and an empty text for a parameter.
  expect([await readSystemOption(12), await readSystemOption(999)]).toEqual([2, 0])
  expect([await readModuleParameter(1), await readModuleParameter(999)]).toEqual(['USD', ''])
})

describe('the picker of a dictionary', () => {
  beforeEach(async () => {
    // A company that is a hundred times as big.
    stored('DictCustFast').rows = () =>
      customers().map(({ id, code, name, shortName }) => ({ id, code, name, shortname: shortName }))
    await signIn()
  })

  it('pages through what the server finds among 20,000 customers', async () => {
    const picker = await openDictionary('DictCustFast')
    // A page has 100 items, so the search and one `loadMore` make 200. The set of keys shows that
    // the second page does not repeat the first.
    expect([picker.items.length, picker.allLoaded]).toEqual([100, false])
    await picker.searchDictionary('GARDEN')
    await picker.loadMore()
    expect(picker.items).toHaveLength(200)
    expect(new Set(picker.items.map(({ key }) => key)).size).toBe(200)
    expect(picker.items.every(({ value }) => value.includes('Garden'))).toBe(true)
    // The space behind the code must not spoil the search. A further `loadMore` after the single
    // hit adds nothing and does not bring it twice.
    await picker.searchDictionary('C00042 ')
    await picker.loadMore()
    expect(picker.items).toMatchObject([{ key: '42', extra: { code: 'C00042' } }])
  })

  it('shows the answer to the latest search, and goes on after a failed one', async () => {
    const picker = await openDictionary('DictCustFast')
    server.disturb('dictionary/fetch-data', { delay: 100 })
    const slow = picker.searchDictionary('Garden')
    // Waits until the slow search is at the server, so that the delay falls on it alone. The
    // search for C00042 then finishes first, and the late answer for Garden must not replace its
    // single item.
    await vi.waitFor(() =>
      expect(requestsTo('dictionary/fetch-data').at(-1)).toMatchObject({ filter: 'Garden' }),
    )
    server.disturb('dictionary/fetch-data')
    await picker.searchDictionary('C00042')
    await slow
    expect([picker.items.length, picker.loading]).toEqual([1, false])

    // The same text is asked for twice and only the first call is awaited. The items must be there
    // when that one resolves, even though a second call has come after it.
    const asked = picker.searchDictionary('Garden')
    void picker.searchDictionary('Garden')
    await asked
    expect([picker.items.length, picker.loading]).toEqual([100, false])

    server.disturb('dictionary/fetch-data', { status: 500 })
    // A failed search resolves, empties the items and leaves its error in `loadError`. Searching
    // for the same text again has to send a new request and clear the error, not be passed over as
    // a repetition.
    await picker.searchDictionary('C00043')
    expect([picker.items.length, picker.loadError]).toEqual([0, expect.any(Error)])
    server.disturb('dictionary/fetch-data')
    await picker.searchDictionary('C00043')
    expect([picker.items[0]?.key, picker.loadError]).toEqual(['43', undefined])
  })

  it('searches what is held here, and keeps a choice that the search hides', async () => {
    const dictionary = await dictionaryCache().loadDictionary('DictHaven')
    const selection = dictionary?.findSelectedItems('NLRTM;DEHAM;XX')
    const picker = await openDictionary('DictHaven', {
      selection,
      multiple: true,
      filterValue: 'DE',
    })
    // What is chosen and no longer offered can be dropped, and is not lost.
    expect(keysOf(picker.items)).toEqual(['NLRTM', 'XX', 'DEHAM', 'DEBRV'])
    // The search narrows the items to DEBRV, and `selectAll` and `selectNone` touch only what they
    // are given. The three earlier choices are out of sight and stay as they were.
    await picker.searchDictionary('debrv')
    picker.selection.selectAll(picker.items)
    expect(keysOf(picker.selection.chosenItems)).toEqual(['NLRTM', 'DEHAM', 'XX', 'DEBRV'])
    picker.selection.selectNone(picker.items)
    expect(keysOf(picker.selection.chosenItems)).toEqual(['NLRTM', 'DEHAM', 'XX'])
  })

  it('shows what is chosen of many before what the server finds', async () => {
    const selection = [
      { key: '150', value: 'Far away', filter: '' },
      { key: '2', value: 'On the first page', filter: '' },
    ]
    // Customer 150 lies beyond the first page of 100 and customer 2 lies on it. Both are put in
    // front, and neither may turn up again in its usual place, which leaves 200 different keys
    // after two pages.
    const picker = await openDictionary('DictCustFast', { selection, multiple: true })
    await picker.loadMore()
    const keys = keysOf(picker.items)
    expect(keys.slice(0, 3)).toEqual(['150', '2', '1'])
    expect([keys.length, new Set(keys).size]).toEqual([200, 200])
    // The choice leads the list only while nothing is searched for. With a search text only the
    // hits are shown.
    await picker.searchDictionary('C00042')
    expect(keysOf(picker.items)).toEqual(['42'])
  })

  it('begins with the present choice only where there are too many others', async () => {
    const dictionary = new DictionaryDefinition({ dict_name: 'DictInputSpec', use_sysNo: 1 })
    // Opens the dictionary twice: the first picker supplies an entry to choose, and the second
    // starts with it. Without a filter only that choice is offered, whereas filter '1' leaves so
    // few that all three appear.
    const countOffered = async (filterValue?: string) => {
      const everything = new DictionaryPicker({ dictionary, filterValue })
      await everything.start()
      const selection = everything.items.slice(0, 1)
      const picker = new DictionaryPicker({ dictionary, filterValue, selection })
      await picker.start()
      return picker.items.length
    }
    // One product has three sizes.
    expect([await countOffered(), await countOffered('1')]).toEqual([1, 3])
  })

  it('puts entries below those that they belong to', async () => {
    const picker = await openDictionary('DictProductDir')
    expect(picker.items.map((item) => `${item.key}:${picker.depthOf(item)}`).slice(0, 5)).toEqual([
      '1:0',
      '11:1',
      '111:2',
      '12:1',
      '2:0',
    ])
    // The depth counts only ancestors that are shown. Entry 12 stands at depth 1 below 1, but
    // moves to 0 when the search hides its parent.
    await picker.searchDictionary('刀')
    expect(picker.items.map((item) => [item.key, picker.depthOf(item)])).toEqual([['12', 0]])
  })

  it('lets several folders of products be chosen', async () => {
    // The panel is replaced by one that closes at once without a choice, since only the picker
    // handed to it matters here.
    const show = vi.spyOn(panels, 'show').mockResolvedValue(undefined)
    await pickDictionaryItems('DictProductDir', { multiple: true })
    expect(show.mock.lastCall?.[0].props).toMatchObject({ picker: { options: { multiple: true } } })
    show.mockRestore()
  })

  it("offers a page's own entries also while the field is empty that they belong to", async () => {
    const own = { key: '7', value: 'Own', filter: '' }
    // `filterRequired` without a filter value would leave the list empty. Entries from
    // `itemProvider` are exempt from that.
    const options = { filterRequired: true, itemProvider: () => [own] }
    expect((await openDictionary('DictHaven', options)).items).toEqual([own])
  })

  it('tells records of the same name apart, as far as their keys are known', async () => {
    const [a, b] = ['1', '2'].map((key) => ({ key, value: 'Garden Ltd', filter: '' }))
    const chosenByName = [{ key: '', value: 'Garden Ltd', filter: '' }]
    const picker = await openDictionary('DictCustFast', { selection: chosenByName, multiple: true })
    if (!a || !b) throw new Error('no items')
    const { selection } = picker
    // The chosen entry has no key, so the name alone decides, and both records count as chosen.
    expect([selection.isChosen(a), selection.isChosen(b)]).toEqual([true, true])
    // The first toggle takes away the entry without a key. The second adds the record with key
    // '1', and from then on the other one of that name is told apart.
    selection.toggle(a)
    expect(selection.chosenItems).toEqual([])
    selection.toggle(a)
    expect([selection.isChosen(a), selection.isChosen(b)]).toEqual([true, false])
  })

  it('finds places under the names that their dictionary has for keys and captions', async () => {
    const columns = { key_field: 'DistinctID', value_field: 'DistinctName' }
    const searched = { dict_name: 'Dict_Location', save_mode: 1, use_sysNo: 1, ...columns }
    const dictionary = new DictionaryDefinition(searched)
    const picker = new DictionaryPicker({ dictionary })
    await picker.start()
    // The definition names the columns, so DistinctID becomes the key and DistinctName the
    // caption.
    expect(picker.items[0]).toMatchObject({ key: '101', value: 'A-01' })
    // Records keep numbers, and show what these stand for.
    expect([dictionary.savesKeys, dictionary.captionsOf('101')]).toEqual([true, 'A-01'])
  })

  it('finds goods by the spelling of their Chinese names', async () => {
    const picker = await openDictionary('DictHSCode')
    // The syllables stand for the last three characters of the name, so the spelling is found
    // inside a name as well as at its start, and capitals do not matter.
    await picker.searchDictionary('saShuiQi')
    expect(picker.items.map(({ extra }) => extra?.hsname)).toEqual(['夜航草坪洒水器'])
  })

  it('offers nothing until the field is filled that its entries belong to', async () => {
    const contacts = { filterRequired: true }
    expect((await openDictionary('DictCustLinkerFast', contacts)).items).toEqual([])
    const { items } = await openDictionary('DictCustLinkerFast', { ...contacts, filterValue: '42' })
    // Compares with as many 42s as there are items, which would also hold for none. Hence the
    // check of the length after it.
    expect(items.map(({ extra }) => extra?.custid)).toEqual(items.map(() => 42))
    expect(items.length).toBeGreaterThan(0)

    const both = await openDictionary('DictCustLinkerFast', { ...contacts, filterValue: '42;43' })
    expect(new Set(both.items.map(({ extra }) => extra?.custid))).toEqual(new Set([42, 43]))
  })
})

describe('what a record keeps of a choice', () => {
  // The definition is spread after the default name, so that a case can give its own `dict_name`,
  // as the one for users does.
  const dictionary = (definition: object, values: Record<string, string>) => {
    const made = new DictionaryDefinition({ dict_name: 'DictTest', ...definition })
    made.setItems(Object.entries(values).map(([key, value]) => ({ key, value, filter: '' })))
    return made
  }
  const byKey = dictionary({ save_mode: 1 }, { a: 'Anna', b: 'Bo', c: 'Cem' })
  const byCaption = dictionary({}, { 1: 'Kim; Sons', 2: 'Kim', 3: 'Ada, Ltd' })
  // Has no entries of its own, so what is read can come only from the text and the keys of the
  // record.
  const searched = dictionary({ use_sysNo: 1, save_mode: 1 }, {})
  const users = dictionary({ dict_name: 'DictUser', save_mode: 1 }, { BOSS: 'Lu' })

  // Each row gives the dictionary, the kept text, the kept keys and the choices expected as "key
  // caption". Known captions go before separators: 'Kim; Sons;Ada, Ltd;Kim' is three entries, not
  // five. The number of keys settles the rest: with '2,5' the text 'Kim,Joy, Ltd' falls into two
  // parts, 'Kim' and 'Joy, Ltd'. A kept key also wins over the dictionary, so 'Kim' kept with key
  // 4 stays 4 although the entry of that name has key 2.
  it.each<[string, DictionaryDefinition, string, string, string[]]>([
    ['both separators', byKey, 'a,b;c', '', ['a Anna', 'b Bo', 'c Cem']],
    ['an entry that is gone', byKey, 'a;x', '', ['a Anna', 'x x']],
    ['a separator behind the last one', byKey, 'a;b;', '', ['a Anna', 'b Bo']],
    ['captions beside their keys', byKey, 'Anna;Bo', 'a;b', ['a Anna', 'b Bo']],
    ['keys that are kept twice', byKey, 'a;x', 'a;x', ['a Anna', 'x x']],
    [
      'separators in captions',
      byCaption,
      'Kim; Sons;Ada, Ltd;Kim',
      '',
      ['1 Kim; Sons', '3 Ada, Ltd', '2 Kim'],
    ],
    ['a caption that is gone', byCaption, 'Lee, Ltd', '', [' Lee, Ltd']],
    ['an entry that has another name now', byCaption, 'Lee; Sons', '2', ['2 Lee; Sons']],
    ['two of one name', byCaption, 'Kim,Lee', '4,5', ['4 Kim', '5 Lee']],
    ['a separator in a record', searched, 'Kim; Sons', '7', ['7 Kim; Sons']],
    ['a user in other letters', users, 'boss', '', ['BOSS Lu']],
    ['several records', searched, 'Kim;Ada', '7;8', ['7 Kim', '8 Ada']],
    ['several records after commas', searched, 'Kim,Ada', '7,8', ['7 Kim', '8 Ada']],
    ['a separator behind the last record', searched, 'Kim;Ada;', '7;8;', ['7 Kim', '8 Ada']],
    ['two that have other names now', byCaption, 'Lee,Joy', '4,5', ['4 Lee', '5 Joy']],
    ['a comma in one of them', byCaption, 'Kim,Joy, Ltd', '2,5', ['2 Kim', '5 Joy, Ltd']],
    ['records without keys', searched, 'Kim;Ada', '', [' Kim', ' Ada']],
  ])('is read with %s', (_, kept, text, keys, items) => {
    const found = kept.findSelectedItems(text, keys)
    // An unknown key is empty, which shows as a leading space in the expected texts.
    expect(found.map(({ key, value }) => `${key} ${value}`)).toEqual(items)
  })
})

// The part before the bar is dropped in each entry, and one without a bar stays whole. This
// depends on the dictionary, whose name may come in other letters: for DictNumUnt the bar belongs
// to the caption.
it.each([
  ['DictCountry', 'FR|法国', '法国'],
  ['dicthaven', 'DEHAM|汉堡;NLRTM|鹿特丹;其他', '汉堡;鹿特丹;其他'],
  ['DictNumUnt', 'a|b', 'a|b'],
])('of %s, %s reads %s', (name, captions, text) => {
  expect(toShownCaptions(name, captions)).toBe(text)
})

describe('the picker of users', () => {
  // Lists the members of a node before those of its departments, at any depth. The expected codes
  // below follow that order.
  const codesIn = (nodes: readonly OrganizationNode<OrganizationUser>[]): string[] =>
    nodes.flatMap(({ members, departments }) => [
      ...members.map(({ code }) => code),
      ...codesIn(departments),
    ])

  it('are all chosen, also while they are on their way', async () => {
    await signIn()
    const picker = new MemberPicker({ multiple: true })
    const loading = picker.load()
    // Called while `load` is still pending. It has to wait for the users itself, or it would
    // choose from an empty list.
    await picker.selectAll()
    expect(picker.selection.chosenItems.length).toBeGreaterThan(5)
    await loading
  })

  it('stay chosen after another tap where there can be only one', async () => {
    const selection = [{ key: 'linyue', text: '' }]
    const codesAfterTap = async (options: MemberPickerOptions) => {
      const picker = await openUsers({ selection, ...options })
      const member = picker.shownMembers.find(({ code }) => code === 'linyue')
      if (member) picker.choose(member)
      return picker.chosenOptions.map(({ key }) => key)
    }
    // With a single choice, a tap on the chosen user confirms it; with `multiple` the same tap
    // takes it away.
    expect(await codesAfterTap({})).toEqual(['linyue'])
    expect(await codesAfterTap({ multiple: true })).toEqual([])
  })

  // Each row gives who signs in, the scope and the codes offered. User codes match in any letters,
  // as XUHAN shows. In the managed scopes the number behind the bar makes the difference: for
  // linyue '|1700' brings two colleagues and '|6371' none. The user's own code is among them
  // unless `excludeSelf` is set.
  it.each<[string, MemberPickerOptions, string[]]>([
    ['demo', { scopeType: 'ctUser', scopeText: 'linyue;XUHAN' }, ['linyue', 'xuhan']],
    ['demo', { scopeType: 'ctDepartment', scopeText: '11' }, ['warehouse', 'zhaogang']],
    ['demo', { scopeType: 'ctPosition', scopeText: '1;12' }, ['boss', 'hejia']],
    ['linyue', { scopeType: 'managed', scopeText: '|1700' }, ['linyue', 'xuhan', 'fangzhi']],
    ['linyue', { scopeType: 'managed', scopeText: '|6371' }, ['linyue']],
    ['xuhan', { scopeType: 'managed', scopeText: '|1700' }, ['xuhan']],
    [
      'linyue',
      { scopeType: 'ctModuleManaged', scopeText: 'x|1700', excludeSelf: true },
      ['xuhan', 'fangzhi'],
    ],
    ['linyue', { scopeType: 'ctModuleManaged', scopeText: '' }, ['linyue']],
    ['demo', { scopeType: 'ctAuthUser', scopeText: 'x|320201' }, ['boss', 'accountant', 'yeqing']],
  ])('offers %s with %j only %j', async (userName, options, codes) => {
    expect(codesIn((await openUsers(options, userName)).organizations)).toEqual(codes)
  })

  it('offers nobody as long as the server has not told who has the right', async () => {
    const path = 'authority/authority-users'
    const scope = { scopeType: 'ctAuthUser', scopeText: 'x|320201' }
    // Two failures are told apart: after a 500 loading rejects and nobody is offered, while after
    // a 404 the picker does load and offers users.
    server.disturb(path, { status: 500 })
    await expect(openUsers(scope)).rejects.toThrow()
    server.disturb(path, { status: 404 })
    const { organizations } = await openUsers(scope)
    server.disturb(path)
    expect(codesIn(organizations).length).toBeGreaterThan(5)
  })

  it('offers everybody to who manages everybody, whatever the server tells of modules', async () => {
    await signIn()
    // The real profile is fetched first and then spread into the altered answer, so that only the
    // management fields differ. `openUsers` signs in once more and thereby reads it.
    const profile = await currentSession().loadData('system/login-user', { data: { size: 1 } })
    const modules = {
      manage_user: [{ op_code: 'linyue' }],
      manage_user_module: { linyue: { 16: 1 } },
    }
    answer('system/login-user', { ...profile, manage_type: 1, ...modules })
    const picker = await openUsers({ scopeType: 'ctAuthManaged', scopeText: 'x|1600' })
    server.disturb('system/login-user')
    expect(codesIn(picker.organizations).length).toBeGreaterThan(20)
  })

  it('offers those without a department, too, but not where a field asks for staff', async () => {
    const users = stored('DictUser')
    // Takes the original function out before replacing it. Calling `users.rows()` inside the new
    // one would call itself without end.
    const { rows } = users
    users.rows = () =>
      rows().map((row) => (row.opcode === 'boss' ? { ...row, organizeid: 0 } : row))
    users.version += 1
    const findBoss = async (options: MemberPickerOptions) => {
      const picker = await openUsers(options)
      picker.searchMembers('boss')
      return picker.shownMembers.map(({ code }) => code)
    }
    expect(await findBoss({})).toEqual(['boss'])
    expect(await findBoss({ inDepartments: true })).toEqual([])
    // The version is raised once more along with the old rows. If it stayed, the device would keep
    // the changed ones at the next sign-in.
    users.rows = rows
    users.version += 1
  })

  it('finds colleagues by how their surnames are spoken', async () => {
    const users = stored('DictUser')
    const { rows } = users
    // The first character is usually read dan, but shan as a surname. The search for shanxiao
    // succeeds only if surnames have their own reading.
    users.rows = () =>
      rows().map((row) => (row.opcode === 'boss' ? { ...row, opname: '单晓' } : row))
    users.version += 1
    const picker = await openUsers({})
    users.rows = rows
    users.version += 1
    picker.searchMembers('shanxiao')
    expect(picker.shownMembers.map(({ code }) => code)).toEqual(['boss'])
  })

  it('shows a company that the server counts from 0', async () => {
    const units = stored('DictOrganize')
    const { rows } = units
    const [company] = rows()
    // Turns the id of the first row into 0, wherever it stands as an id or as a parent, so that
    // the departments still hang below their company. A missing value becomes 0, too.
    const counted = (id: string | number = 0) => (id === company?.id ? 0 : id)
    units.rows = () =>
      rows().map((row) => ({ ...row, id: counted(row.id), parentid: counted(row.parentid) }))
    units.version += 1
    const { organizations } = await openUsers({})
    units.rows = rows
    units.version += 1
    expect(codesIn(organizations)).toContain('linyue')
  })

  it('takes nobody for gone as long as the users have not come', async () => {
    const picker = new MemberPicker({
      multiple: true,
      selection: [{ key: 'linyue', text: '林悦' }],
    })
    // Searched before the users are here. Until then linyue, though chosen, must not be listed as
    // somebody who has left; after loading the search still applies and finds the user in the
    // organization.
    picker.searchMembers('林')
    expect(picker.shownMembers).toEqual([])
    await picker.load()
    expect([picker.formerMembers, codesIn(picker.organizations)]).toEqual([[], ['linyue']])
  })

  it('chooses whole departments, and finds users by any of their names', async () => {
    const selection = [
      { key: 'XUHAN', text: '徐涵' },
      { key: 'left', text: '已离职' },
    ]
    const picker = await openUsers({ multiple: true, selection })
    const sales = picker.organizations[0]?.departments.find(({ name }) => name === '业务中心')
    if (!sales) throw new Error('no sales centre')
    expect(picker.isAllSelected(sales)).toBe(false)
    picker.toggleNode(sales)
    expect([picker.chosenOptions.length, picker.isAllSelected(sales)]).toEqual([11, true])

    // The code, the name, another name and the code in other letters with spaces around it all
    // have to lead to the same user.
    for (const text of ['linyue', '林悦', 'JOY', ' LinYue ']) {
      picker.searchMembers(text)
      expect(codesIn(picker.organizations)).toEqual(['linyue'])
    }
    // The last search still applies, so only linyue is shown and dropped: 11 chosen become 10, and
    // the department is no longer complete.
    picker.selection.selectNone(picker.shownMembers)
    expect([picker.chosenOptions.length, picker.isAllSelected(sales)]).toEqual([10, false])

    picker.searchMembers('')
    // Without a search text the chosen user whom the server does not know comes first, under the
    // name kept in the selection. Inverting then drops that one and brings linyue back with the
    // name from the directory.
    expect(picker.shownMembers[0]).toMatchObject({ code: 'left', name: '已离职' })
    picker.selection.selectInvert(picker.shownMembers)
    expect(picker.chosenOptions).not.toContainEqual(selection[1])
    expect(picker.chosenOptions).toContainEqual({ key: 'linyue', text: '林悦' })
  })
})
