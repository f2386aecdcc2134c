import { readdir } from 'node:fs/promises'
import { allModules, type BillModule } from './module.ts'

// Each file of the folder that defines a module brings it in.
for (const file of await readdir(new URL('.', import.meta.url))) {
  if (file !== 'index.ts') await import(new URL(file, import.meta.url).href)
}

export const billModules: BillModule[] = allModules()
