/*
 * Pins down edge cases of comparing and cutting texts.
 */
import { expect, it } from 'vitest'
import { equalsIgnoringCase, takeLeadingCharacters } from '.'

it('compares texts without regard to case', () => {
  expect(equalsIgnoringCase('Office', 'oFFICE')).toBe(true)
  expect(equalsIgnoringCase(null, undefined)).toBe(true)
  expect(equalsIgnoringCase('', undefined)).toBe(false)
})

it('cuts between characters, never inside one', () => {
  // The family and the thumb take several code units each, so slicing by `count` would split them.
  expect(takeLeadingCharacters('👩‍👩‍👧é👍🏽x', 3)).toBe('👩‍👩‍👧é👍🏽')
  expect(takeLeadingCharacters('ab', 5)).toBe('ab')
  expect(takeLeadingCharacters('ab', 0)).toBe('')
})
