/*
 * Ties the kind `strict` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import StrictInputEditor from './StrictInputEditor.vue'

export default defineEditor({ kinds: ['strict'], component: StrictInputEditor })
