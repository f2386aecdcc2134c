/*
 * Finds the component for a kind of editor among the folders' default exports, gathered once on
 * loading.
 */
import type { EditorDefinition } from './define-editor'
import type { EditorKind } from './editor-kind'

const folders = import.meta.glob<EditorDefinition>('./*/index.ts', {
  eager: true,
  import: 'default',
})

/**
 * If two folders name the same kind, the later one wins.
 */
const components = new Map(
  Object.values(folders).flatMap(({ kinds, component }) => kinds.map((kind) => [kind, component])),
)

export function findEditor(kind: EditorKind) {
  return components.get(kind)
}
