/*
 * Ties the kind `memo` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import MemoFieldEditor from './MemoFieldEditor.vue'

export default defineEditor({ kinds: ['memo'], component: MemoFieldEditor })
