import { defineEditor } from '../define-editor'
import UserEditor from './UserEditor.vue'

export default defineEditor({ kinds: ['user'], component: UserEditor })
