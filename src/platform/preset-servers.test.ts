// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { withPresetServers } from '../../host/server.ts'
import { presetServers } from './preset-servers'

test('the page reads what the host has written, whatever the names hold', () => {
  expect(presetServers()).toEqual([])
  // In a replacement string `$&` stands for the matched text, while the quotes, the `&` and
  // `</head>` mean something in HTML; all must come back unchanged.
  const servers = [{ name: '公司 "A" & <b>$&\'</head>', host: '127.0.0.1', port: 8080 }]
  const page = withPresetServers('<head></head>', servers)
  document.head.innerHTML = new DOMParser().parseFromString(page, 'text/html').head.innerHTML
  expect(presetServers()).toEqual(servers)
})
