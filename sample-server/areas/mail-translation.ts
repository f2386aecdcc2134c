import type { Area } from '../calls.ts'
import { languagePack } from '../data/language-pack.ts'
import { mailWords } from '../data/mail-words.ts'
import { products } from '../data/products.ts'

const glossary = [...languagePack, ...products.map(({ name }) => name), ...mailWords]

/** Replaces the words that it knows. The longest first: "客户名称" is no "客户" with something behind it. */
function translator(
  pairs: (readonly [from: string, to: string])[],
  toPattern: (words: string) => string,
) {
  const known = new Map(pairs.map(([from, to]) => [from.toLowerCase(), to]))
  const words = [...known.keys()].toSorted((a, b) => b.length - a.length)
  const pattern = new RegExp(toPattern(words.join('|')), 'gi')
  return (text: string) => text.replaceAll(pattern, (word) => known.get(word.toLowerCase()) ?? word)
}

const toEnglish = translator(
  glossary.filter(({ zh }) => /^\p{Script=Han}+$/u.test(zh)).map(({ zh, en }) => [zh, ` ${en} `]),
  (words) => words,
)
const toChinese = translator(
  glossary.filter(({ en }) => /^[a-z ]+$/i.test(en)).map(({ zh, en }) => [en, zh]),
  (words) => `\\b(?:${words})\\b`,
)

/** No more than a dictionary; a company has a real service for it. */
export default (): Area => ({
  '/translate': {
    method: 'GET',
    answer({ query }) {
      const text = query.get('i') ?? ''
      const tgt = /\p{Script=Han}/u.test(text) ? toEnglish(text) : toChinese(text)
      const content = JSON.stringify({ errorCode: 0, translateResult: [[{ tgt }]] })
      return { type: 'application/json; charset=utf-8', content }
    },
  },
})
