import { defineEditor } from '../define-editor'
import DictionaryEditor from './DictionaryEditor.vue'

export default defineEditor({
  kinds: ['dictionary', 'multiDictionary'],
  component: DictionaryEditor,
})
