import { defineEditor } from '../define-editor'
import StrictEditor from './StrictEditor.vue'

export default defineEditor({ kinds: ['strict'], component: StrictEditor })
