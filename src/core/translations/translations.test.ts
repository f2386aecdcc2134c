/*
 * Tries the translations on small made-up tables. The Chinese ones are mocked as modules because
 * they are imported, while all other tables come through a stubbed fetch. Language, tables and
 * captions live in module variables, so each test gets a fresh import that has already loaded
 * Chinese.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { computed } from 'vue'

type Translations = typeof import('./index')

const chinese = { languageCode: 'zh', countryCode: 'CN' }
const english = { languageCode: 'en', countryCode: 'US' }

vi.mock('../../../public/packages/zarn_common/locale/zh.json', () => ({
  default: {
    common: { save: '保存', open: '打开', list: ['一'], deep: { inner: { text: '深处' } } },
    mail: { subject: '主题', draft: '草稿' },
    module: { sale: '销售合同', mail: '邮件' },
  },
}))
// This section replaces the shared "mail" whole, so "mail.draft" has no text left.
vi.mock('../../../public/locale/zh.json', () => ({ default: { mail: { subject: '邮件主题' } } }))

/**
 * Looked up at each fetch, so a test can change a file between two loads.
 */
let packagedFiles: Record<string, unknown>
let translations: Translations

beforeEach(async () => {
  packagedFiles = {
    'packages/zarn_common/locale/en.json': { common: { save: 'Save', open: '' } },
    'locale/en.json': { mail: { subject: 'Subject' } },
  }
  // Changing the language writes the lang attribute, which needs a document.
  vi.stubGlobal('document', { documentElement: { lang: '' } })
  vi.stubGlobal('fetch', async (address: string) => {
    // Leading dots and slashes of the base address are dropped, so "/locale/en.json" finds
    // "locale/en.json".
    const file = packagedFiles[address.replace(/^[./]+/, '')]
    return file === undefined ? new Response('', { status: 404 }) : Response.json(file)
  })
  // Must come before the import, or the language and tables of the previous test would stay.
  vi.resetModules()
  translations = await import('./index')
  await translations.loadLocalization(chinese)
})

test('a text comes from the language in use, else from Chinese, else the key stands for it', async () => {
  const { loadLocalization, translateKey } = translations
  await loadLocalization(english)
  // The empty English "open" counts as missing. A list is neither text nor section, so its key
  // stands for it.
  const texts = {
    'common.save': 'Save',
    'common.open': '打开',
    'common.deep.inner.text': '深处',
    'common.missing': 'common.missing',
    'common.list': 'common.list',
    'mail.draft': 'mail.draft',
    跟单: '跟单',
  }
  expect(Object.fromEntries(Object.keys(texts).map((key) => [key, translateKey(key)]))).toEqual(
    texts,
  )
})

test('what is on screen follows a change of language', async () => {
  const { loadLocalization, localeCode, translateKey } = translations
  // A computed value is kept until something reactive that it read changes, so this fails if the
  // tables are swapped unnoticed.
  const caption = computed(() => translateKey('mail.subject'))
  expect([caption.value, document.documentElement.lang]).toEqual(['邮件主题', 'zh-CN'])
  await loadLocalization({ languageCode: 'en', countryCode: '' })
  expect([caption.value, document.documentElement.lang]).toEqual(['Subject', 'en-US'])
  // The same language with another country keeps its loaded table and changes only the codes.
  await loadLocalization({ languageCode: 'en', countryCode: 'GB' })
  expect([caption.value, localeCode()]).toEqual(['Subject', 'en_GB'])
})

// No file gives a 404; a plain string is valid JSON but no table. Either one discards the shared
// English table too, although that one loads well.
test.each([
  ['missing', undefined],
  ['broken', 'no table'],
])('a language with a %s table leads back to Chinese', async (_, file) => {
  const { loadLocalization, localeCode, translateKey } = translations
  packagedFiles['locale/en.json'] = file
  await loadLocalization(english)
  expect([translateKey('common.save'), localeCode()]).toEqual(['保存', 'zh_CN'])
})

test('the language chosen last stays, however slowly another one loads', async () => {
  const { loadLocalization, localeCode, translateKey } = translations
  // Not awaited, so that the second choice overtakes it. Every call raises the load count, even
  // one that needs no fetch, and the late English table finds its number outdated.
  const slow = loadLocalization(english)
  await loadLocalization(chinese)
  await slow
  expect([translateKey('common.save'), localeCode()]).toEqual(['保存', 'zh_CN'])
})

test("the company's module names stand in Chinese only, and replace those of another company", async () => {
  const { loadLocalization, replaceModuleNames, translateKey } = translations
  const names = () => [translateKey('module.sale'), translateKey('module.mail')]
  replaceModuleNames({ sale: '外销合同' })
  expect(names()).toEqual(['外销合同', '邮件'])
  // The new names replace the whole earlier set, so "sale" returns to its packaged text.
  replaceModuleNames({ mail: '邮箱' })
  expect(names()).toEqual(['销售合同', '邮箱'])
  await loadLocalization(english)
  replaceModuleNames({ sale: '外销合同' })
  // English has no "module" section here, so the packaged Chinese names appear, not the company's.
  expect(names()).toEqual(['销售合同', '邮件'])
})

test('values fill a text at their places', () => {
  const { formatText, translateKey } = translations
  // Only the pattern is scanned: the "%s" inside a value stays as it is.
  expect(formatText('%s: %d%%', '100%s', 5)).toBe('100%s: 5%')
  // Numbered places don't move the counter, so the plain %s still takes the first value.
  expect(formatText('%2$s %1$s %s', 'a', 'b')).toBe('b a a')
  expect(formatText('%s|%s', undefined)).toBe('|')
  expect(translateKey('common.save', 1)).toBe('保存')
})

test("captions of the server are shown in English, the server's own words first", async () => {
  const { loadLocalization, loadTranslationPacks, setServerTranslationPacks, localizeServerText } =
    translations
  packagedFiles['packages/zarn_common/locale/i18n.json'] = [
    { zh: '中国', en: 'packaged' },
    { zh: 'HS编码', en: 'HS code' },
  ]
  await loadTranslationPacks()
  // The blank and the small letters of " hs编码" check that captions are matched trimmed and in
  // lower case.
  const captions = () => ['中国', ' hs编码', '别的', ''].map((text) => localizeServerText(text))
  // The pack without English is skipped and doesn't spoil the others.
  setServerTranslationPacks([{ zh: '中国', en: 'China' }, { zh: '货号' }])
  expect(captions()).toEqual(['中国', ' hs编码', '别的', ''])
  await loadLocalization(english)
  expect(captions()).toEqual(['China', 'HS code', '别的', ''])
  // An empty list still replaces the server's earlier captions, which uncovers the packaged one.
  setServerTranslationPacks([])
  expect(captions()).toEqual(['packaged', 'HS code', '别的', ''])
})

test('without a server the packaged captions serve, and a broken file is tried again', async () => {
  const { isTranslationPackListEmpty, loadLocalization, loadTranslationPacks, localizeServerText } =
    translations
  await loadLocalization(english)
  const file = 'packages/zarn_common/locale/i18n.json'
  // A string is no list, so nothing is stored. Only a load that finds the captions still empty
  // fetches again.
  packagedFiles[file] = 'broken'
  await loadTranslationPacks()
  expect(isTranslationPackListEmpty()).toBe(true)
  packagedFiles[file] = [{ zh: '货号', en: 'Item no.' }]
  await loadTranslationPacks()
  expect(localizeServerText('货号')).toBe('Item no.')
})
