/**
 * The key belongs to a word that is still being composed. `isComposing` tells less: iOS has ended the word by then, and on
 * Android the search key comes while one is open.
 */
export const isComposingKey = (event: KeyboardEvent) => event.keyCode === 229
