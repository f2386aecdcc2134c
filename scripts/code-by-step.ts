import { fileURLToPath } from 'node:url'
import type { Plugin } from 'vite'

/** The steps of a day with the app, and the pages of `src/` that each one needs. */
const steps = {
  start: ['app/main.ts', 'account/login/LoginPage.vue'],
  home: [
    'home/tabs/HomePage.vue',
    'home/workspace/WorkspacePage.vue',
    'home/module-grid/ModuleGridPage.vue',
    'app/start/after-sign-in.ts',
    'forms/sign-in.ts',
  ],
  bills: [
    'bills/list/BillListPage.vue',
    'bills/view/BillViewPage.vue',
    'bills/edit/BillEditPage.vue',
    'bills/definition.ts',
  ],
  mail: [
    'mail/list/MailListPage.vue',
    'mail/view/MailViewPage.vue',
    'mail/compose/MailComposePage.vue',
  ],
}

/** What the login page shows; any other component in the first step comes from an import that should wait. */
const shownFirst = /\/src\/(?:ui|account|app)\//

/**
 * Makes one file of the code of each step: loading a hundred small ones takes a phone longer than running them. A
 * module belongs to the first step that reaches it, so that no step loads what only a later one needs.
 */
export function codeByStep(): Plugin {
  const stepOf = new Map<string, string>()
  return {
    name: 'code-by-step',
    // The pages of the tests, which have a root of their own, take none of these steps.
    apply: ({ root }, { command }) => command === 'build' && !root,
    config: () => ({
      build: {
        rolldownOptions: {
          output: {
            codeSplitting: {
              groups: Object.keys(steps).map((name) => ({
                name,
                test: (id: string) => stepOf.get(id) === name,
              })),
            },
          },
        },
      },
    }),
    buildEnd(error) {
      if (error) return
      const importedBy = new Map<string, string>()
      for (const [step, pages] of Object.entries(steps)) {
        const found = pages.map((page) => fileURLToPath(new URL(`../src/${page}`, import.meta.url)))
        for (const id of found) {
          const info = this.getModuleInfo(id)
          if (!info) this.error(`the step "${step}" names ${id}, which the app does not have`)
          if (stepOf.has(id)) continue
          stepOf.set(id, step)
          if (step === 'start' && id.endsWith('.vue') && !shownFirst.test(id)) {
            this.error(
              `the login page waits for ${chainOf(id, importedBy).join('\n  imported by ')}`,
            )
          }
          found.push(...info.importedIds)
          for (const imported of info.importedIds) {
            if (!importedBy.has(imported)) importedBy.set(imported, id)
          }
        }
      }
    },
  }
}

function chainOf(id: string, importedBy: Map<string, string>): string[] {
  const importer = importedBy.get(id)
  return importer ? [id, ...chainOf(importer, importedBy)] : [id]
}
