import { defineEditor } from '../define-editor'
import BrandEditor from './BrandEditor.vue'

export default defineEditor({ kinds: ['brand'], component: BrandEditor })
