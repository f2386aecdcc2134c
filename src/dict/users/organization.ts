import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { locale } from '@/core/translations'
import { dictionaryCache } from '../dictionary-cache'
import { loadPinyin } from '../pinyin'

/** A company, or a department of it. */
export interface OrganizationUnit {
  id: number
  parentId: number
  kind: 'company' | 'department'
  name: string
}

export interface OrganizationUser {
  id: number
  code: string
  name: string
  /** The name in Latin letters. */
  pinyin: string
  englishName: string
  /** The id of the department. */
  organizationId: number
  positionId: number
}

const kinds: Record<string, OrganizationUnit['kind']> = { 0: 'company', 1: 'department' }

/** The company's structure as pickers and the address book show it. */
export async function loadOrganizationData() {
  const [units, users, toPinyin] = await Promise.all([
    readRows('DictOrganize'),
    readRows('DictUser'),
    loadPinyin({ ofPeople: true }),
  ])
  return {
    units: units.flatMap(parseOrganizationUnit),
    users: users
      .filter(({ opcode }) => textOf(opcode))
      .map((row) => {
        const user = parsedUsers.get(row) ?? parseOrganizationUser(row, toPinyin)
        parsedUsers.set(row, user)
        return user
      }),
  }
}

/** To spell the names of a large company takes a moment. */
const parsedUsers = new WeakMap<JsonMap, OrganizationUser>()

/** In the language in use, as far as the user has an English name. */
export function localizedMemberName({
  name,
  englishName,
}: Pick<OrganizationUser, 'name' | 'englishName'>) {
  return (locale.languageCode === 'en' && englishName) || name
}

async function readRows(dictionaryName: string) {
  const dictionary = await dictionaryCache().loadDictionary(dictionaryName, { withRows: true })
  return dictionary?.items.map(({ extra }) => extra).filter(isJsonMap) ?? []
}

function parseOrganizationUnit(row: JsonMap): OrganizationUnit[] {
  const kind = kinds[textOf(row.organizetype)]
  const name = textOf(row.organizename)
  if (!kind || !name || !textOf(row.id)) return []
  return [{ id: Number(row.id), parentId: Number(row.parentid ?? -1), kind, name }]
}

function parseOrganizationUser(row: JsonMap, toPinyin: (text: string) => string): OrganizationUser {
  return {
    id: Number(row.id),
    code: textOf(row.opcode),
    name: textOf(row.opname),
    pinyin: toPinyin(textOf(row.opname)),
    englishName: textOf(row.opename),
    organizationId: Number(row.organizeid),
    positionId: Number(row.position),
  }
}
