import { pageConfig } from '../page-config.ts'

/** `npm run dev tests/gallery`: the shared components, each in its states. */
export default pageConfig('tests/gallery')
