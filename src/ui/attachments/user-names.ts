/** Who knows the users sets what finds their names by their codes. */
export const userNames: { find(code: string): string | undefined } = { find: () => undefined }
