import type { Component } from 'vue'
import type { EditorKind } from '../fields/editor-kind'

/** What a folder of this room exports: a component with the one prop `field`, and the fields that it edits. */
export interface EditorDefinition {
  kinds: EditorKind[]
  component: Component
}

export function defineEditor(definition: EditorDefinition) {
  return definition
}
