import { platformName } from './runtime'

/** How a newer version of the app gets onto this device; a browser always shows what its host serves. */
export const updateWay = ({ android: 'package', ios: 'store', web: 'none' } as const)[platformName]
