import { followUpForms } from '../follow-ups.ts'
import { billModules } from '../modules/index.ts'
import { shortScheme } from '../users.ts'
import { everyEditor } from './every-editor.ts'
import type { Form, FormGroup, ModuleForms } from './form.ts'

export const modules: ModuleForms[] = [...billModules, everyEditor]

/** A form as the server keeps it: its layout has a version, which a test may raise. */
export interface StoredForm extends Form {
  moduleId: number
  /** The kind of follow-up whose form it is. */
  trackId?: number
  name: string
  version: number
  /** Whose layout this is: everybody's, or that of the users of a scheme. */
  schemeId: number
}

/** The list and the edit form of a kind of follow-up, or of its steps. */
const formsOfFollowUps = ({ id, fields, card }: (typeof followUpForms)[number]): StoredForm[] =>
  [0, 1].map((style) => ({
    id: (390_000 + id) * 100 + 1 + style,
    name: `track${id}`,
    style,
    kind: 0,
    fields,
    ...(!style && { layout: { card, columns: card.flat() } }),
    moduleId: 3900,
    trackId: id,
    version: 1,
    schemeId: -1,
  }))

/** What the layouts of the scheme with short forms show of the head of sales contracts. */
const shortSaleFields = [
  'custname',
  'contractno',
  'signdate',
  'deliverydate',
  'contractmoney',
  'moneykindid',
  'pricetermid',
]

/** Made anew for each server. */
export function makeForms(): StoredForm[] {
  const forms = modules.flatMap(({ moduleId, main, others = [], answers }) =>
    [...[main, ...others].flatMap(groupsOf), ...(answers ? [answers] : [])].flatMap((group) =>
      [...group.forms, ...customFormsOf(group)].map((form): StoredForm => ({
        name: group.name,
        ...form,
        moduleId,
        version: 1,
        schemeId: -1,
      })),
    ),
  )
  return [
    ...forms,
    ...followUpForms.flatMap(formsOfFollowUps),
    ...forms
      .filter(({ moduleId, name, style }) => moduleId === 1700 && name === 'main' && style === 1)
      .map((form) => ({
        ...form,
        fields: shortSaleFields.flatMap((name) =>
          form.fields.filter((field) => field.name === name),
        ),
        schemeId: shortScheme,
      })),
  ]
}

export function groupsOf(group: FormGroup): FormGroup[] {
  return [group, ...group.sub.flatMap(groupsOf)]
}

/** The numbers that the built-in kinds of customised forms are known by. */
const formKinds: Record<string, number> = { cust_spec: 101, declare_sum: 102, bank_info: 103 }

/** The forms that a company has added. Those of the built-in kinds look alike for all companies. */
function customFormsOf({ customTables, customForms }: FormGroup): (Form & { name: string })[] {
  return [
    ...customTables.flatMap(({ id, name, fields }) =>
      [0, 1, 2, 3].map((style) => ({ id: id * 100 + style + 1, style, kind: 1, name, fields })),
    ),
    ...customForms.flatMap(({ kind, fields }) =>
      fields.length
        ? [1, 2, 3, 5].map((number, style) => ({
            id: (formKinds[kind] ?? 0) * 100 + number,
            style,
            kind: 2,
            name: kind,
            fields,
          }))
        : [],
    ),
  ]
}
