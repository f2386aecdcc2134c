/*
 * Ties the kind `image` to the component that edits it.
 */
import { defineEditor } from '../define-editor'
import ImageEditor from './ImageEditor.vue'

export default defineEditor({ kinds: ['image'], component: ImageEditor })
