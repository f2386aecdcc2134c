import type { Area } from '../calls.ts'
import { languagePack } from '../data/language-pack.ts'

/** The longest first: "客户名称" is no "客户" with something behind it. */
const words = languagePack
  .filter(({ zh }) => /\p{Script=Han}/u.test(zh))
  .toSorted((a, b) => b.zh.length - a.zh.length)

/** No more than a dictionary; a company has a real service for it. */
export default (): Area => ({
  '/translate': {
    method: 'GET',
    answer({ query }) {
      const text = query.get('i') ?? ''
      const tgt = words.reduce((result, { zh, en }) => result.replaceAll(zh, ` ${en} `), text)
      const content = JSON.stringify({ errorCode: 0, translateResult: [[{ tgt }]] })
      return { type: 'application/json; charset=utf-8', content }
    },
  },
})
