/*
 * Joins a view, loader and payload builder for product pictures; unlike `pictures` it takes
 * nothing from `files` and sets no editor.
 */
import type { BlockType } from '../../model/block-type'
import { loadPictures } from '../../product-images/pictures-part'
import { buildPicturesPayload } from '../../product-images/save-pictures'
import PicturesView from './PicturesView.vue'

export default {
  name: 'product_pictures',
  isBesideFields: true,
  view: PicturesView,
  loadFiles: loadPictures,
  buildPayload: buildPicturesPayload,
} satisfies BlockType
