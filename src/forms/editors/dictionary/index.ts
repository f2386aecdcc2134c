/*
 * One component serves both single and multiple choice from dictionaries.
 */
import { defineEditor } from '../define-editor'
import DictionaryFieldEditor from './DictionaryFieldEditor.vue'

export default defineEditor({
  kinds: ['dictionary', 'multiDictionary'],
  component: DictionaryFieldEditor,
})
