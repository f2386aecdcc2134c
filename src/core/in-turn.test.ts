/*
 * Checks that a save waits for a slow, failing one before it reads the state.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { inTurn } from './in-turn'

it('stores the last state last, also after a run that was slow and failed', async () => {
  let state = 'first'
  const stored: string[] = []
  const save = inTurn(async () => {
    const saved = state
    if (saved === 'first') await pause(20)
    stored.push(saved)
    if (saved === 'first') throw new Error('full')
  })
  const failing = expect(save()).rejects.toThrow('full')
  // The first run starts in a microtask; without this pause it would already read 'last'.
  await pause(1)
  state = 'last'
  await save()
  await failing
  expect(stored).toEqual(['first', 'last'])
})
