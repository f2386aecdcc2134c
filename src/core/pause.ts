/** Ends after so many milliseconds; after none, once the browser has done what it had to do. */
export const pause = (duration = 0) => new Promise<void>((resolve) => setTimeout(resolve, duration))
