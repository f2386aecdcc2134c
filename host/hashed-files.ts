/** Whether a file of the app has a hash in its name: then it never changes, and the next build has another one. */
export const isHashed = (path: string) => /^\/?assets\/[^/]+-[\w-]{8}\.\w+$/.test(path)
