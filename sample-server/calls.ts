// What a file in `areas/` declares: the paths that it answers and the fields that they need.
//
//   export default (store: Store): Area => ({
//     'sale/get': call({ id: 'integer', remark: 'text?' }, ({ body, account }) => findSale(body.id)),
//   })
//
// A path without a leading slash lies under /app/v1/ and is answered in an envelope. A path with one
// starts at the server's root; "/*" at its end stands for all below.
import type { IncomingHttpHeaders } from 'node:http'
import type { Account } from './account.ts'
import type { Language, Text } from './texts.ts'

export type Area = Record<string, Handler>

export interface Handler {
  method: 'GET' | 'POST'
  answer(exchange: Exchange): Reply | Promise<Reply>
}

export interface Exchange {
  /** Without /app/v1/ in front. */
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  content: Buffer
  language: Language
  /** Who sent the request; refuses it when its token is missing, unknown or expired. */
  caller(): Account
}

export interface Reply {
  status?: number
  headers?: Record<string, string>
  type: string
  content: string | Buffer
}

/** Ends a request with a message for the user. */
export class Refusal extends Error {
  /** The code is the envelope's err_code, and the HTTP status where no envelope is spoken. */
  constructor(
    readonly code: 400 | 401 | 403 | 404 | 409 | 500,
    readonly text: Text,
    /** A refusal may come with a result, which then explains it. */
    readonly result: object | null = null,
  ) {
    super(text.en)
  }
}

/** Refuses to go on without a thing that a request names. */
export function existing<Thing>(thing: Thing | undefined | null | false, zh: string, en: string) {
  if (thing) return thing
  throw new Refusal(404, { zh: `没有${zh}`, en: `There is no ${en}` })
}

/** A refusal that some calls tell inside their result, under an err_code of 0. */
export class QuietRefusal extends Refusal {}

/** One page of a longer list: the envelope tells how long that is. */
export class Page<Row = unknown> {
  constructor(
    readonly rows: readonly Row[],
    readonly rowCount: number,
    readonly pageCount: number,
  ) {}

  map(change: (row: Row) => unknown) {
    return new Page(this.rows.map(change), this.rowCount, this.pageCount)
  }
}

interface FieldTypes {
  /** Not empty, unless it is optional. */
  text: string
  integer: number
  number: number
  flag: boolean
  list: unknown[]
  texts: string[]
  integers: number[]
  map: Record<string, unknown>
  maps: Record<string, unknown>[]
}
type FieldKind = keyof FieldTypes

/** What a map holds: values of a kind, another such map, or a list of them, which may be missing with a "?". */
export interface Fields {
  readonly [name: string]: FieldKind | `${FieldKind}?` | Fields | readonly [Fields, '?'?]
}

export type Body<Declared extends Fields> = {
  [Name in keyof Declared]: Value<Declared[Name]>
}
type Value<Declared> = Declared extends `${infer Kind extends FieldKind}?`
  ? FieldTypes[Kind] | null | undefined
  : Declared extends FieldKind
    ? FieldTypes[Declared]
    : Declared extends readonly [infer Entry extends Fields]
      ? Body<Entry>[]
      : Declared extends readonly [infer Entry extends Fields, '?']
        ? Body<Entry>[] | null | undefined
        : Declared extends Fields
          ? Body<Declared>
          : never

const fieldKinds: Record<FieldKind, { what: Text; holds(value: unknown): boolean }> = {
  text: { what: { zh: '文本', en: 'a text' }, holds: (value) => typeof value === 'string' },
  integer: { what: { zh: '整数', en: 'a whole number' }, holds: Number.isSafeInteger },
  number: { what: { zh: '数字', en: 'a number' }, holds: Number.isFinite },
  flag: {
    what: { zh: ' true 或 false', en: 'true or false' },
    holds: (value) => typeof value === 'boolean',
  },
  list: { what: { zh: '列表', en: 'a list' }, holds: Array.isArray },
  texts: {
    what: { zh: '文本列表', en: 'a list of texts' },
    holds: (value) => isListOf(value, (item) => typeof item === 'string'),
  },
  integers: {
    what: { zh: '整数列表', en: 'a list of whole numbers' },
    holds: (value) => isListOf(value, Number.isSafeInteger),
  },
  map: { what: { zh: '对象', en: 'an object' }, holds: isMap },
  maps: { what: { zh: '对象列表', en: 'a list of objects' }, holds: isListOfMaps },
}

const isListOf = (value: unknown, holds: (item: unknown) => boolean) =>
  Array.isArray(value) && value.every(holds)

function isListOfMaps(value: unknown): value is Record<string, unknown>[] {
  return isListOf(value, isMap)
}

export function isMap(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Refuses a body in which a field is missing, unknown or of another type than declared, and names the field. */
export function checkFields<Declared extends Fields>(
  body: Record<string, unknown>,
  fields: Declared,
): asserts body is Body<Declared> {
  const stranger = Object.keys(body).find((name) => !Object.hasOwn(fields, name))
  if (stranger !== undefined) {
    throw new Refusal(400, {
      zh: `此接口没有字段 ${stranger}`,
      en: `The field ${stranger} is not known here`,
    })
  }
  for (const [name, declared] of Object.entries(fields)) checkField(name, body[name], declared)
}

function checkField(name: string, value: unknown, declared: Fields[string]) {
  const [entry, mark] = isListOfFields(declared) ? declared : []
  if (value === undefined || value === null || value === '') {
    if (mark || (typeof declared === 'string' && declared.endsWith('?'))) return
    throw new Refusal(400, { zh: `缺少字段 ${name}`, en: `The field ${name} is missing` })
  }
  if (typeof declared === 'string') {
    const { what, holds } = fieldKinds[declared.replace('?', '') as FieldKind]
    if (!holds(value)) throw malformedField(name, what)
    return
  }
  const maps = entry ? value : [value]
  if (!isListOfMaps(maps)) throw malformedField(name, fieldKinds[entry ? 'maps' : 'map'].what)
  for (const map of maps) checkFields(map, entry ?? (declared as Fields))
}

const isListOfFields = (declared: Fields[string]): declared is readonly [Fields, '?'?] =>
  Array.isArray(declared)

export function malformedField(name: string, what: Text) {
  return new Refusal(400, {
    zh: `字段 ${name} 应为${what.zh}`,
    en: `The field ${name} must be ${what.en}`,
  })
}

/** A call that needs a signed-in user. */
export function call<const Declared extends Fields>(
  fields: Declared,
  answer: (request: { body: Body<Declared>; account: Account; language: Language }) => unknown,
): Handler {
  return envelopeHandler((exchange) => {
    const account = exchange.caller()
    return answer({ body: readBody(exchange, fields), account, language: exchange.language })
  })
}

/** A call that anybody may make. */
export function openCall<const Declared extends Fields>(
  fields: Declared,
  answer: (request: { body: Body<Declared> }) => unknown,
): Handler {
  return envelopeHandler((exchange) => answer({ body: readBody(exchange, fields) }))
}

/** A call whose body has more than one form; it checks them itself. */
export function freeCall(
  answer: (request: { body: Record<string, unknown>; account: Account }) => unknown,
): Handler {
  return envelopeHandler((exchange) => {
    const account = exchange.caller()
    return answer({ body: readMap(exchange), account })
  })
}

export function readBody<Declared extends Fields>(
  exchange: Exchange,
  fields: Declared,
): Body<Declared> {
  const body = readMap(exchange)
  checkFields(body, fields)
  return body
}

function readMap(exchange: Exchange): Record<string, unknown> {
  const body = exchange.content.length ? parseJson(exchange) : {}
  if (isMap(body)) return body
  throw new Refusal(400, {
    zh: '请求内容应为 JSON 对象',
    en: 'The body of the request must be a JSON object',
  })
}

function parseJson({ content, headers }: Exchange): unknown {
  if (!headers['content-type']?.startsWith('application/json')) {
    throw new Refusal(400, {
      zh: '请求的 content-type 应为 application/json',
      en: 'The content-type of the request must be application/json',
    })
  }
  try {
    return JSON.parse(content.toString())
  } catch {
    throw new Refusal(400, {
      zh: '请求内容不是有效的 JSON',
      en: 'The body of the request is not valid JSON',
    })
  }
}

function envelopeHandler(answer: (exchange: Exchange) => unknown): Handler {
  return {
    method: 'POST',
    async answer(exchange) {
      try {
        return envelope(await answer(exchange))
      } catch (error) {
        if (error instanceof QuietRefusal)
          return envelope({ err_msg: error.text[exchange.language] })
        if (error instanceof Refusal) return refusalReply(error, exchange.language)
        throw error
      }
    },
  }
}

function envelope(answer: unknown): Reply {
  const counts =
    answer instanceof Page ? { page_count: answer.pageCount, row_count: answer.rowCount } : {}
  const result = answer instanceof Page ? answer.rows : (answer ?? null)
  return jsonReply({ err_code: 0, err_msg: '', result, ...counts })
}

export function refusalReply(refusal: Refusal, language: Language, status = 200): Reply {
  const { code, text, result } = refusal
  return { ...jsonReply({ err_code: code, err_msg: text[language], result }), status }
}

export function jsonReply(value: unknown): Reply {
  return { type: 'application/json; charset=utf-8', content: JSON.stringify(value) }
}
