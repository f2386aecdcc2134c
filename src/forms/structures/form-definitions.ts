import { textOf, type JsonMap } from '@/core/json'
import { perSession, type UserSession } from '@/core/session'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { parseFieldDefinitions, type FieldDefinition } from '../fields/definition'

/** Asks for one form of a module; the style is 0 for the view, 1 for the edit form, 2 and 3 for those of a detail. */
export interface FormDefinitionRequest {
  form_id: number
  name: string
  style: number
}

interface FormDefinition {
  name: string
  style: number
  fields: readonly FieldDefinition[]
  extra_data: unknown
}

export interface TableFormsRequest {
  path: string
  tableName: string
  formId: number
  editFormId: number
}

/** The field definitions of the forms that were opened since the sign-in. */
class FormDefinitions {
  private readonly definitions = new Map<number, FormDefinition>()

  constructor(private readonly session: UserSession) {}

  findFormDefinition(formId: number) {
    return this.definitions.get(formId)
  }

  getCachedTableFields(formId: number) {
    return this.definitions.get(formId)?.fields
  }

  /** Makes sure that the definitions are here, and the dictionaries that their fields name. */
  async preloadFormDefinitions(requests: readonly FormDefinitionRequest[], path: string) {
    const known = requests.filter(({ name, form_id }) => name && form_id > 0)
    const missing = known.filter(({ form_id }) => !this.definitions.has(form_id))
    if (path) await Promise.all(withoutNamesakes(missing).map((forms) => this.fetch(forms, path)))
    await this.loadDictionariesOf(known.map(({ form_id }) => form_id))
  }

  /** Makes sure that the view and the edit form of a table are here. */
  async loadTableForms({ path, tableName, formId, editFormId }: TableFormsRequest) {
    if (!path || !tableName) return
    const formIds = [formId, editFormId]
    for (const [style, id] of formIds.entries()) {
      if (id <= 0 || this.definitions.has(id)) continue
      const data = await this.session.loadDataList(path, { data: { name: tableName, style } })
      this.keep(id, parseFormDefinition({ name: tableName, style, data }))
    }
    await this.loadDictionariesOf(formIds)
  }

  /** Makes sure that the fields of a table are here that the forms of the module do not tell of. */
  async loadFields(formId: number, path: string, query: JsonMap) {
    if (!this.definitions.has(formId)) {
      const data = await this.session.loadDataList(path, { data: query })
      this.keep(formId, parseFormDefinition({ data }))
    }
    await this.loadDictionariesOf([formId])
  }

  /** A table without fields is asked for again: nobody could use it until the next sign-in. */
  private keep(formId: number, definition: FormDefinition) {
    if (definition.fields.length) this.definitions.set(formId, definition)
  }

  private async fetch(forms: readonly FormDefinitionRequest[], path: string) {
    const answer = await this.session.loadDataList(path, { data: { field_list: forms } })
    for (const definition of answer.map(parseFormDefinition)) {
      const form = forms.find((one) => isNamesake(one, definition))
      if (form) this.keep(form.form_id, definition)
    }
  }

  /** One request serves all of them. Those that have failed before are asked for again. */
  private async loadDictionariesOf(formIds: readonly number[]) {
    const fields = formIds.flatMap((id) => this.definitions.get(id)?.fields ?? [])
    await dictionaryCache(this.session).loadDictionaries(fields.map(({ dict_name }) => dict_name))
  }
}

export const formDefinitions = perSession((session) => new FormDefinitions(session))

type FormName = Pick<FormDefinitionRequest, 'name' | 'style'>

const isNamesake = (one: FormName, other: FormName) =>
  one.name === other.name && one.style === other.style

/** Answers are told apart by name and style: forms that share both are asked for in different requests. */
function withoutNamesakes(forms: readonly FormDefinitionRequest[]) {
  const requests: FormDefinitionRequest[][] = []
  for (const form of forms) {
    const request = requests.find((others) => !others.some((other) => isNamesake(form, other)))
    if (request) request.push(form)
    else requests.push([form])
  }
  return requests
}

function parseFormDefinition({ name, style, data, extra_data }: JsonMap): FormDefinition {
  return {
    name: textOf(name),
    style: Number(style ?? 0),
    fields: parseFieldDefinitions(data),
    extra_data,
  }
}
