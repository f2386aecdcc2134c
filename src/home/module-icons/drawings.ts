/** The texts of the modules' drawings, by their file names; they come with the home page, not with the login page. */
export const drawings = import.meta.glob<string>('./images/*.svg', {
  query: '?raw',
  import: 'default',
  eager: true,
})
