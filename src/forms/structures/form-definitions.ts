import { isJsonMap, textOf, type JsonMap } from '@/core/json'
import { getPostDataList } from '@/core/requests'
import { dictionaryCache } from '@/dict/dictionary-cache'
import { FieldDefinition } from '../fields/definition'
import { FormField } from '../fields/form-field'

/** Asks for one form of a module; the style is 0 for the view, 1 for the edit form, 2 and 3 for those of a detail. */
export interface FormDefinitionRequest {
  form_id: number
  name: string
  style: number
}

/** What the server says about the fields of a form. */
interface FormDefinition {
  name: string
  style: number
  data: readonly JsonMap[]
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
  private readonly fields = new Map<number, FormField[]>()

  findFormDefinition(formId: number) {
    return this.definitions.get(formId)
  }

  /** The fields of a form without a record, for lists and captions. */
  getCachedTableFields(formId: number) {
    const definition = this.definitions.get(formId)
    const known = this.fields.get(formId)
    if (known || !definition) return known
    const fields = definition.data.map((field) => new FormField(field))
    this.fields.set(formId, fields)
    return fields
  }

  clear() {
    this.definitions.clear()
    this.fields.clear()
  }

  /** Makes sure that the definitions are here, and the dictionaries that their fields name. */
  async preloadFormDefinitions(requests: readonly FormDefinitionRequest[], path: string) {
    const missing = requests.filter(({ form_id, name }) => name && this.isMissing(form_id))
    if (!path || !missing.length) return
    const answer = await getPostDataList(path, { data: { field_list: missing } })
    const definitions = (answer ?? []).filter(isJsonMap).map(parseFormDefinition)
    for (const definition of definitions) {
      const request = missing.find(
        ({ name, style }) => name === definition.name && style === definition.style,
      )
      if (request) this.definitions.set(request.form_id, definition)
    }
    await loadDictionariesOf(definitions)
  }

  /** Makes sure that the view and the edit form of a table are here. */
  async loadTableForms({ path, tableName, formId, editFormId }: TableFormsRequest) {
    if (!path || !tableName) return
    const loaded: FormDefinition[] = []
    for (const [style, id] of [formId, editFormId].entries()) {
      if (!this.isMissing(id)) continue
      const data = await getPostDataList(path, { data: { name: tableName, style } })
      if (!data) continue
      const definition = parseFormDefinition({ name: tableName, style, data })
      this.definitions.set(id, definition)
      loaded.push(definition)
    }
    await loadDictionariesOf(loaded)
  }

  private isMissing(formId: number) {
    return formId > 0 && !this.definitions.has(formId)
  }
}

export const formDefinitions = new FormDefinitions()

function parseFormDefinition({ name, style, data, extra_data }: JsonMap): FormDefinition {
  return {
    name: textOf(name),
    style: Number(style ?? 0),
    data: Array.isArray(data) ? data.filter(isJsonMap) : [],
    extra_data,
  }
}

/** One request serves all of them. */
async function loadDictionariesOf(definitions: readonly FormDefinition[]) {
  const fields = definitions.flatMap(({ data }) => data).map((field) => new FieldDefinition(field))
  await dictionaryCache.loadDictionaries(fields.map(({ dict_name }) => dict_name))
}
