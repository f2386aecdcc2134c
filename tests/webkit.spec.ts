/*
 * Drives the app and then the gallery in a WebKit page, finding each element by its label. Each
 * click, entry and look waits until the page has its target, so no pauses are needed, but the
 * order matters: one step brings up what the next one looks for.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { mergeTests } from '@playwright/test'
import { prepareZXingModule, writeBarcode } from 'zxing-wasm/writer'
import { test as app } from './app.ts'
import { test as gallery } from './gallery.ts'
import { test as webkit } from './webkit.ts'

// What an iPhone's engine may do otherwise than Chromium: one road through each thing that the app is made of.

const test = mergeTests(app, gallery, webkit).extend({
  servers: async ({ erp }, use) => use([{ name: 'Sample', host: '127.0.0.1', port: erp.port }]),
})
test.setTimeout(300_000)

test('WebKit signs in', async ({ webkit, address }) => {
  await webkit.goto(address)
  await webkit.click('同意并开始使用')
  await webkit.click('操作简便')
  await webkit.click('开始使用')
  await webkit.type('用户名', 'demo')
  await webkit.type('密码', 'demo123')
  await webkit.click('已阅读')
  await webkit.click('登录')
  await webkit.click('我的')
  await webkit.see('沈嘉宁 | demo')
})

test('WebKit shows a form and a list and reads a code', async ({ webkit, gallery }, testInfo) => {
  await webkit.goto(`${gallery}#forms`)
  await webkit.click('sale')
  await webkit.see('Contract')

  // The changed query makes the browser load the page anew; with another fragment alone it would
  // keep the document and only move within it.
  await webkit.goto(`${gallery}?#lists`)
  await webkit.click('List')
  await webkit.see('SC-1')

  const wasm = readFileSync('node_modules/zxing-wasm/dist/writer/zxing_writer.wasm')
  prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(wasm).buffer } })
  const { image } = await writeBarcode('PART-77/B', { format: 'Code128', scale: 2 })
  const label = testInfo.outputPath('label.png')
  // Without an image the file is empty, and the last step waits in vain for the text.
  writeFileSync(label, Buffer.from((await image?.arrayBuffer()) ?? new ArrayBuffer()))
  await webkit.goto(`${gallery}?scan#scan`)
  await webkit.click('a text')
  await webkit.choose('Choose photo', label)
  await webkit.see('text "PART-77/B"')
})
