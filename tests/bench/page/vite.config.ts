/*
 * Hands the folder of the measuring page to the configuration that test pages share.
 */
import { pageConfig } from '../../page-config.ts'

export default pageConfig('tests/bench/page')
