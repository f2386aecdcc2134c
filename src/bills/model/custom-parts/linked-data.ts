import { isTrue, listMaps, textOf, type JsonMap } from '@/core/json'
import { isVisible, type BlockKind } from '../block-kind'

/** What other modules tell may have no key, or the same one twice: each row is known by its place. */
const PLACE = '__place'

export const linkKinds: Readonly<Record<string, BlockKind>> = {
  links: { type: 'group' },
  link: { type: 'link', detailRoute: '/Spec/view' },
}

/**
 * A form of linked data shows what the server gathers from other modules for a bill. It becomes one part with all of its
 * links, or a part for each of them.
 */
export function toLinkParts(form: JsonMap, module_id: number): JsonMap[] {
  const links = listMaps(form.link_list)
  const isGroup = textOf(form.combine_to_parent) === '0'
  const parts = links.map((link) => {
    const [caption, other] = [textOf(link.caption), textOf(link.link_caption)]
    return {
      ...link,
      module_id,
      customize_form: 'link',
      id_field_name: PLACE,
      caption: isGroup ? other || caption : caption || other,
    }
  })
  if (!isGroup) return parts
  const isShown = (key: 'edit_visible' | 'detail_visible') =>
    isTrue(form[key]) && links.some((link) => isVisible(link[key]))
  return [
    {
      ...form,
      customize_form: 'links',
      edit_visible: isShown('edit_visible') ? '1' : '0',
      detail_visible: isShown('detail_visible') ? '1' : '0',
      sub: { customize_form: parts },
    },
  ]
}
