/*
 * Ties the kind `autoNumber` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import AutoNumberEditor from './AutoNumberEditor.vue'

export default defineEditor({ kinds: ['autoNumber'], component: AutoNumberEditor })
