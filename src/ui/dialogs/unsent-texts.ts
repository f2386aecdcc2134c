import { perSession } from '@/core/session'

/** What the user has written for something that then failed, by what it was for: he goes on with it when he tries again. */
export const unsentTexts = perSession(() => new Map<string, string>())
