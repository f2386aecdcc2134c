/*
 * One component edits days, times and both together.
 */
import { defineEditor } from '../define-editor'
import DateFieldEditor from './DateFieldEditor.vue'

export default defineEditor({ kinds: ['date', 'dateTime', 'time'], component: DateFieldEditor })
