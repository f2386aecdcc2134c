/** Types a word that the keyboard still composes, as many phones do. */
export function composeWord(input: HTMLInputElement | HTMLTextAreaElement, word: string) {
  input.dispatchEvent(new CompositionEvent('compositionstart'))
  input.value = word
  input.dispatchEvent(new Event('input'))
}
