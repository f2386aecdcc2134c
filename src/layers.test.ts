/*
 * Reads the sources as text and fails when a folder imports from one above it. Two ordered lists
 * hold the rules, one for src and one for src/bills, and a folder's index is its height. Offenders
 * are gathered as sentences, so a failure names file and target.
 */
import { readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { globSync } from 'tinyglobby'
import { expect, it } from 'vitest'

// From the ground up; folders on one line know nothing of each other and open each other's pages by name.
const layers = [
  ['platform'],
  ['core'],
  ['ui'],
  ['scan'],
  ['dict'],
  ['forms'],
  ['formulas'],
  ['bills'],
  ['crm'],
  ['warehouse'],
  ['modules'],
  ['approval', 'files', 'mail', 'chat', 'agenda', 'messages'],
  ['home', 'account'],
  ['app'],
]
/**
 * An area in no layer gets -1, so whatever its files import from another area is reported until it
 * is listed.
 */
const height = (area: string) => layers.findIndex((layer) => layer.includes(area))

const areaOf = (path: string) => path.split('/')[0] ?? ''

it('each folder imports only from those below it', () => {
  const wrong = globSync('src/*/**/*.{ts,vue}', { ignore: '**/*.test.ts' }).flatMap((file) => {
    const area = areaOf(file.slice('src/'.length))
    const imported = [...readFileSync(file, 'utf8').matchAll(/['"]@\/([\w/-]+)/g)].map(
      ([, to = '']) => areaOf(to),
    )
    // Equal heights count too: mail and chat both stand at 11, so neither may import the other,
    // while mail may import forms at 5.
    return imported
      .filter((to) => to !== area && height(to) >= height(area))
      .map((to) => `${file} imports ${to}`)
  })
  expect(wrong).toEqual([])
})

// The same within the largest of them.
const billFolders = [
  'conditions',
  'model',
  'rights',
  'registry',
  'actions',
  'attachments',
  'product-images',
  'blocks',
  'rules',
  'list',
  'search',
  'import',
  'edit',
  'view',
  'block-types',
  'tasks',
  'definition',
]

it('each folder of the bills needs only those below it', () => {
  const root = 'src/bills/'
  const placeOf = (path: string) =>
    billFolders.indexOf(path.slice(root.length).split(/[/.]/)[0] ?? '')
  // Paths are resolved first: '../model/x' in src/bills/edit/a.ts becomes src/bills/model/x, place
  // 1 against 12, and passes.
  const wrong = globSync(`${root}*/**/*.{ts,vue}`, { ignore: '**/*.test.ts' }).flatMap((file) =>
    [...readFileSync(file, 'utf8').matchAll(/ from ['"](\.[^'"]+)['"]/g)]
      .map(([, to = '']) => posix.join(posix.dirname(file), to))
      .filter((to) => to.startsWith(root) && placeOf(to) > placeOf(file))
      .map((to) => `${file} imports ${to}`),
  )
  expect(wrong).toEqual([])
})
