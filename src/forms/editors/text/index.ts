import { defineEditor } from '../define-editor'
import TextEditor from './TextEditor.vue'

export default defineEditor({ kinds: ['text'], component: TextEditor })
