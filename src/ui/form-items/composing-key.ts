/** The key belongs to a word that is still being composed; iOS tells the one that ends it only by its old code. */
export const isComposingKey = (event: KeyboardEvent) => event.isComposing || event.keyCode === 229
