import { pageConfig } from '../page-config.ts'

/** `npx vite -c tests/gallery/vite.config.ts`: the shared components, each in its states. */
export default pageConfig('tests/gallery')
