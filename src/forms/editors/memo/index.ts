import { defineEditor } from '../define-editor'
import MemoEditor from './MemoEditor.vue'

export default defineEditor({ kinds: ['memo'], component: MemoEditor })
