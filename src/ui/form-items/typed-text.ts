/**
 * What stands in an input by now. Many phones compose each word, and `v-model` waits until it ends: until then nothing would
 * be found or sent, and a text that is cleared would come back.
 */
export const typedText = ({ target }: Event) =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target.value : ''
