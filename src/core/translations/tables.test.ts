/*
 * Compares the packaged text tables with each other and with the keys that the sources use. Paths
 * are relative, so the tests must run from the project's root.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

type Texts = Record<string, string>

/** Names in the code that only look like translation keys. */
const otherNames = new Set(['tracking.list'])

const chinese = readTexts('zh')
const english = readTexts('en')

test('every translation key in the code has its texts', () => {
  // A quoted pair such as 'mail.draft' counts as a key only if its first part is a section of the
  // Chinese table.
  const sections = new Set(Object.keys(chinese).map((key) => key.split('.')[0]))
  const files = readdirSync('src', { recursive: true, encoding: 'utf8' })
  const missing = files
    .filter((file) => /(?<!\.test)\.(ts|vue)$/.test(file))
    .flatMap((file) => {
      // Keys stand in single quotes, and in the plain attributes of templates.
      const literals = readFileSync(`src/${file}`, 'utf8').matchAll(
        /(?:'|\s(?!v-)[a-z][\w-]*=")(?:t\.)?([a-z]+)\.(\w+)['"]/g,
      )
      // Only keys of two parts written out as literals are found, not those put together at run
      // time.
      return Array.from(literals, ([, section = '', name]) => ({ file, section, name }))
    })
    .filter(({ section }) => sections.has(section))
    .map(({ file, section, name }) => ({ file, key: `${section}.${name}` }))
    .filter(({ key }) => !chinese[key] && !otherNames.has(key))
  expect(missing).toEqual([])
})

test('both languages have the same texts with the same values in them', () => {
  // Strict equality also tells a missing key from one whose text has no placeholders, which stands
  // as undefined.
  expect(placeholders(english)).toStrictEqual(placeholders(chinese))
  // An empty text would make translateKey fall back to Chinese.
  expect(Object.entries(english).filter(([, text]) => !text)).toEqual([])
})

/**
 * Sorted, because languages may place numbered values in a different order.
 */
function placeholders(texts: Texts) {
  return Object.fromEntries(
    Object.entries(texts).map(([key, text]) => [key, text.match(/%(\d+\$)?[sd]/g)?.toSorted()]),
  )
}

/** All texts of a language by their dotted keys. */
function readTexts(language: string): Texts {
  const tables = ['packages/zarn_common/locale', 'locale'].map((folder): Record<string, Texts> =>
    JSON.parse(readFileSync(`public/${folder}/${language}.json`, 'utf8')),
  )
  // As in the app, a section of the later table replaces the shared one whole.
  const sections = Object.entries(Object.assign({}, ...tables) as Record<string, Texts>)
  return Object.fromEntries(
    sections.flatMap(([section, texts]) =>
      Object.entries(texts).map(([name, text]) => [`${section}.${name}`, text]),
    ),
  )
}
