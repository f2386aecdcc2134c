import { readFileSync } from 'node:fs'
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
const height = (area: string) => layers.findIndex((layer) => layer.includes(area))

const areaOf = (path: string) => path.split('/')[0] ?? ''

it('each folder imports only from those below it', () => {
  const wrong = globSync('src/*/**/*.{ts,vue}', { ignore: '**/*.test.ts' }).flatMap((file) => {
    const area = areaOf(file.slice('src/'.length))
    const imported = [...readFileSync(file, 'utf8').matchAll(/['"]@\/([\w/-]+)/g)].map(
      ([, to = '']) => areaOf(to),
    )
    return imported
      .filter((to) => to !== area && height(to) >= height(area))
      .map((to) => `${file} imports ${to}`)
  })
  expect(wrong).toEqual([])
})
