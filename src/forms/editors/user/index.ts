/*
 * Ties the kind `user` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import UserPickerEditor from './UserPickerEditor.vue'

export default defineEditor({ kinds: ['user'], component: UserPickerEditor })
