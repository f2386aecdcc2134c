/*
 * Ties the kind `brand` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import BrandFieldEditor from './BrandFieldEditor.vue'

export default defineEditor({ kinds: ['brand'], component: BrandFieldEditor })
