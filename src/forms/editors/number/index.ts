/*
 * One component edits whole numbers and those with decimals.
 */
import { defineEditor } from '../define-editor'
import NumberEditor from './NumberEditor.vue'

export default defineEditor({ kinds: ['int', 'decimal'], component: NumberEditor })
