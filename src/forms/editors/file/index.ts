/*
 * Ties the kind `file` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import FileEditor from './FileEditor.vue'

export default defineEditor({ kinds: ['file'], component: FileEditor })
