// A phone gets the app as a whole, and needs no code of former builds; "npx cap sync" runs this.
import { existsSync, readFileSync, rmSync } from 'node:fs'

for (const copy of ['android/app/src/main/assets/public', 'ios/App/App/public']) {
  const list = `${copy}/.former.json`
  if (!existsSync(list)) continue
  for (const file of Object.keys(JSON.parse(readFileSync(list, 'utf8')))) rmSync(`${copy}/${file}`)
  rmSync(list)
}
