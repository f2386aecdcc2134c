import type { ChatContact } from './contacts'

/** What stands for somebody without a picture: the last two characters of the name, for a group the first one. */
export function avatarLetters({ type, name }: { type?: ChatContact['type']; name: string }) {
  const characters = [...new Intl.Segmenter().segment(name.replaceAll(' ', ''))]
  const chosen = type === 'group' ? characters.slice(0, 1) : characters.slice(-2)
  return chosen.map(({ segment }) => segment).join('')
}
