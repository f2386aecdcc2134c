import type { EditorDefinition } from './define-editor'
import type { FormField } from '../record/form-field'
import { editorKindOf } from '../fields/editor-kind'

const folders = import.meta.glob<EditorDefinition>('./*/index.ts', {
  eager: true,
  import: 'default',
})

const components = new Map(
  Object.values(folders).flatMap(({ kinds, component }) => kinds.map((kind) => [kind, component])),
)

/** What edits the field; undefined: it is not on the form. */
export function createFieldEditor(field: FormField) {
  const kind = editorKindOf(field)
  return kind && components.get(kind)
}
