import { customer } from './customer.ts'
import { everyEditor } from './every-editor.ts'
import type { Field, Form, FormGroup, ModuleForms } from './form.ts'
import { product } from './product.ts'
import { sale } from './sale.ts'

export const modules: ModuleForms[] = [customer, product, sale, everyEditor]

/** A form as the server keeps it: its layout has a version, which a test may raise. */
export interface StoredForm extends Form {
  moduleId: number
  name: string
  version: number
  /** Whose layout this is: everybody's, or that of the users of a scheme. */
  schemeId: number
}

/** The layouts of this scheme show the head of sales contracts in a short form. */
export const shortScheme = 2
const shortSaleFields = ['custname', 'contractno', 'contractdate', 'amount']

/** Made anew for each server. */
export function makeForms(): StoredForm[] {
  const forms = modules.flatMap(({ moduleId, main }) =>
    groupsOf(main).flatMap(({ name, forms: own }) =>
      own.map((form): StoredForm => ({ ...form, moduleId, name, version: 1, schemeId: -1 })),
    ),
  )
  const saleEdit = forms.find(({ moduleId, style }) => moduleId === 1700 && style === 1)
  const short = shortSaleFields.flatMap(
    (name) => saleEdit?.fields.find((field: Field) => field.name === name) ?? [],
  )
  return saleEdit ? [...forms, { ...saleEdit, fields: short, schemeId: shortScheme }] : forms
}

export function groupsOf(group: FormGroup): FormGroup[] {
  return [group, ...group.sub.flatMap(groupsOf)]
}
