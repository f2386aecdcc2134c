// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { pickFiles } from './pickers'

function openPicker() {
  const input = document.querySelector('input')
  if (!input) throw new Error('no picker is open')
  return input
}

test('gives what the user chose', async () => {
  const picked = pickFiles({ multiple: true })
  const file = new File(['x'], '合同.pdf')
  Object.defineProperty(openPicker(), 'files', { value: [file] })
  openPicker().dispatchEvent(new Event('change'))
  expect(await picked).toEqual([file])
  expect(document.querySelector('input')).toBeNull()
})

test('gives nothing when the user cancels', async () => {
  const picked = pickFiles({ camera: true })
  expect([openPicker().accept, openPicker().getAttribute('capture')]).toEqual([
    'image/*',
    'environment',
  ])
  openPicker().dispatchEvent(new Event('cancel'))
  expect(await picked).toEqual([])
  expect(document.querySelector('input')).toBeNull()
})
