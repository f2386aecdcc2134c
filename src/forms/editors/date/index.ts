import { defineEditor } from '../define-editor'
import DateEditor from './DateEditor.vue'

export default defineEditor({ kinds: ['date', 'dateTime', 'time'], component: DateEditor })
