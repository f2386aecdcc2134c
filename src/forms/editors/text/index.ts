/*
 * Ties the kind `text` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import TextFieldEditor from './TextFieldEditor.vue'

export default defineEditor({ kinds: ['text'], component: TextFieldEditor })
