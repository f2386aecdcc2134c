/*
 * Ties the kind `select` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import SelectEditor from './SelectEditor.vue'

export default defineEditor({ kinds: ['select'], component: SelectEditor })
