import { defineEditor } from '../define-editor'
import SwitchEditor from './SwitchEditor.vue'

export default defineEditor({ kinds: ['switch'], component: SwitchEditor })
