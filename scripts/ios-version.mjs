// Tells the Xcode project the app's version; "npx cap sync" runs this.
import { readFileSync, writeFileSync } from 'node:fs'

const { version, config } = JSON.parse(readFileSync('package.json', 'utf8'))
writeFileSync(
  'ios/App/Version.xcconfig',
  `MARKETING_VERSION = ${version}\nCURRENT_PROJECT_VERSION = ${config.build}\n`,
)
