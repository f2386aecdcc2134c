/*
 * Runs placePopup over a table of anchors on one screen and compares the whole answer. The button
 * in row one has its middle at 180 + 20 = 200, so a popup 160 wide starts at 200 - 80 = 120, and
 * its edge lies at 100 + 40 + 10 = 150.
 */
import { expect, test } from 'vitest'
import { placePopup } from './popup-layout'

const screen = { width: 375, height: 800 }
const button = { width: 40, height: 40, top: 100, left: 180 }

// The arrow's middle always lies at left + arrowLeft + 5.
test.each([
  ['below, centred', button, 0, { above: false, left: 120, edge: 150, arrowLeft: 75 }],
  ['at the left', { ...button, left: 0 }, 0, { above: false, left: 10, edge: 150, arrowLeft: 5 }],
  [
    'at the right',
    { ...button, left: 335 },
    0,
    { above: false, left: 205, edge: 150, arrowLeft: 145 },
  ],
  ['above', { ...button, top: 500 }, 0, { above: true, left: 120, edge: 310, arrowLeft: 75 }],
  [
    'over a tile',
    { ...button, height: 200 },
    -56,
    { above: false, left: 120, edge: 254, arrowLeft: 75 },
  ],
  [
    'over a picture that fills the screen',
    { ...button, top: -40, height: 700 },
    -56,
    { above: true, left: 120, edge: 400, arrowLeft: 75 },
  ],
  ['over a small one', button, -56, { above: false, left: 120, edge: 130, arrowLeft: 75 }],
])('%s', (_name, anchor, gap, expected) => {
  const place = placePopup(anchor, 160, gap, screen)
  // Follows from the edge in every row: an edge of 150 leaves 800 - 150 - 40 = 610.
  expect(place).toEqual({ ...expected, maxHeight: 800 - expected.edge - 40 })
})
