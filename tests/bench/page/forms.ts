/*
 * Measures forms, rows and the dictionary picker inside a browser page, with the app's own
 * components but without its screens. Each exported function builds its own data, does the work,
 * checks that the result is right and returns milliseconds. The two that draw something mount a
 * Vue app on `#app` and unmount it at the end. Their times include painting, as the clock stops
 * only after a frame; `openTable` works on the models alone.
 */
import { createApp, h } from 'vue'
import { DictionaryDefinition } from '@/dict/dictionary'
import { openDictionaryPicker } from '@/dict/picker'
import { parseFieldDefinitions } from '@/forms/fields/definition'
import FormView from '@/forms/form-view/FormView.vue'
import { RecordRowModel } from '@/forms/record/record-row-model'
import { RowModels } from '@/forms/record/row-models'
import DialogHost from '@/ui/dialogs/DialogHost.vue'
import { startTheme } from '@/ui/theme'

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

/** Until what was changed is on the screen. */
async function untilPainted() {
  // The callback of a frame runs before the browser paints it. The timeout after it gets its turn
  // once that frame is done.
  await nextFrame()
  await new Promise((resolve) => setTimeout(resolve))
}

async function timed(work: () => unknown) {
  const start = performance.now()
  await work()
  await untilPainted()
  return performance.now() - start
}

/**
 * Fields take these kinds in turn, and `values` holds a fitting value for each at the same index.
 * Both lists must keep the same order and length.
 */
const kinds = [
  { sys_type: 'nvarchar', data_type: 1, length: 100, required: true },
  { sys_type: 'decimal', data_type: 4, precision: 2 },
  { sys_type: 'datetime', data_type: 5, control_type: 31 },
  { sys_type: 'nvarchar(max)', data_type: 2 },
  { sys_type: 'bit', data_type: 6 },
  { sys_type: 'nvarchar', data_type: 12 },
]

/**
 * With six kinds, `field6` is again of the kind of `field0`.
 */
const fieldsOf = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    ...kinds[index % kinds.length],
    field_name: `field${index}`,
    field_caption: `字段 ${index}`,
  }))

const values = ['不锈钢水壶 1.5 L', '12.5', '2024-03-05 00:00:00', '易碎，小心轻放', '1', 'linyue']

/** Takes up so many goods of a bill, as the server sends them, and then reads every field of theirs. */
export function openTable(rowCount: number, fieldCount: number) {
  const fields = fieldsOf(fieldCount)
  const goods = fields.map(({ field_name }, index) => [field_name, values[index % values.length]])
  const records = Array.from({ length: rowCount }, (_, index) => ({
    ...Object.fromEntries(goods),
    id: index + 1,
  }))
  // Parsing the definitions is part of the time, but making up the records is not.
  const start = performance.now()
  const definitions = parseFieldDefinitions(fields)
  const table = new RowModels(1, () => ({ definitions }))
  table.loadRows(records)
  const built = performance.now() - start
  // Reading `text` of each field is the work that is timed here; keeping the texts allows the
  // check below.
  const texts = [...table.rows.values()].flatMap((row) => row.fields.map(({ text }) => text))
  const read = performance.now() - start - built
  // The text at index 1 is `field1` of the first row, the decimal. The check needs at least two
  // fields.
  if (texts.length !== rowCount * fieldCount || texts[1] !== '12.5') throw new Error('Wrong rows')
  return { built, read }
}

/** Opens a form with so many fields, then types into one of them. */
export async function fillForm(count: number) {
  startTheme()
  const row = new RecordRowModel(-1, 1)
  const app = createApp(() => h(FormView, { row }))
  const opened = await timed(() => {
    // Building the fields counts as part of opening the form.
    row.rebuildFormFields({ definitions: parseFieldDefinitions(fieldsOf(count)) })
    app.mount('#app')
  })
  const completed = await timed(async () => {
    // The form may show its first fields before the others, so this waits until there are as many
    // labels as fields. The result adds this time to that of the first screen.
    while (document.querySelectorAll('.form-view label').length < count) await nextFrame()
  })
  const input = document.querySelector('textarea')
  if (!input) throw new Error('There is no text to enter')
  const typed = await timed(() => {
    input.value = '宁波'
    // Setting a value from a script fires no event, so the one that typing would cause is sent by
    // hand.
    input.dispatchEvent(new InputEvent('input'))
  })
  // The first textarea must belong to `field0`; this also proves that the text went through the
  // form into the record.
  if (row.data.field0 !== '宁波') throw new Error('The record has not got the text')
  app.unmount()
  return { opened, complete: opened + completed, typed }
}

const find = (selector: string) => document.querySelector<HTMLElement>(`[role=dialog] ${selector}`)

/** Opens a dictionary of so many entries, searches in it and chooses what was found. */
export async function pickEntry(count: number) {
  startTheme()
  const app = createApp(DialogHost)
  app.mount('#app')
  const dictionary = new DictionaryDefinition({ dict_name: 'DictBench', save_mode: 1 })
  dictionary.setItems(
    Array.from({ length: count }, (_, index) => ({
      key: String(index),
      value: `宁波第 ${index} 号客户 Customer ${index}`,
      filter: '',
    })),
  )
  const until = async (selector: string) => {
    while (!find(selector)) await nextFrame()
  }
  // The code of the sheet comes with its first use.
  void openDictionaryPicker({ dictionary })
  // The first opening is not timed. Its sheet must be gone completely before the next one opens,
  // or `find` would meet the old entries and stop the clock too early.
  await until('[role=option]')
  find('header button')?.click()
  while (document.querySelector('[role=dialog]')) await nextFrame()

  let chosen: ReturnType<typeof openDictionaryPicker> | undefined
  const opened = await timed(async () => {
    // Kept as a promise and not awaited: it is settled only when an entry has been chosen, which
    // happens further down.
    chosen = openDictionaryPicker({ dictionary })
    await until('[role=option]')
  })
  const search = find('input')
  if (!(search instanceof HTMLInputElement)) throw new Error('There is no search')
  const searched = await timed(async () => {
    // Only the last entry can match, as no smaller number contains the highest: of 20,000 entries
    // just one has 19999. The small first letter means that the search has to ignore case.
    search.value = `customer ${count - 1}`
    search.dispatchEvent(new InputEvent('input'))
    // `aria-setsize` tells how many entries the list holds, so 1 means that the search has been
    // applied.
    await until('[role=option][aria-setsize="1"]')
  })
  find('[role=option]')?.click()
  if ((await chosen)?.[0]?.key !== `${count - 1}`) throw new Error('Another entry was chosen')
  app.unmount()
  return { opened, searched }
}
