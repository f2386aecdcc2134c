/** The texts of the packaged drawings, by their file names. */
export const drawings = import.meta.glob<string>('./images/**/*.svg', {
  query: '?raw',
  import: 'default',
  eager: true,
})
