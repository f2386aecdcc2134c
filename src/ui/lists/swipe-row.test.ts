/*
 * Checks which way a released row goes: at rest the distance decides, from 40 of 160 on, otherwise
 * the direction.
 */
import { expect, test } from 'vitest'
import { opensOnRelease } from './swipe-row'

test.each([
  ['at rest at a quarter of the buttons', { offset: -40, speed: 0 }, true],
  ['at rest just before', { offset: -39, speed: 0 }, false],
  ['flung to the left', { offset: -10, speed: -300 }, true],
  ['flung to the right from wide open', { offset: -160, speed: 300 }, false],
  ['without buttons', { offset: -40, speed: -300, width: 0 }, false],
])('a row let go %s', (_, release, opens) => {
  // A width given by the case replaces 160.
  expect(opensOnRelease({ width: 160, ...release })).toBe(opens)
})
