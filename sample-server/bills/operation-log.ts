/** What a line of the log tells of. */
export const logTypes = { add: 2, change: 4, remove: 6 }
