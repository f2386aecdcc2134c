/*
 * Ties the kind `switch` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import SwitchFieldEditor from './SwitchFieldEditor.vue'

export default defineEditor({ kinds: ['switch'], component: SwitchFieldEditor })
