/*
 * Checks which of several overlapping loads decides the state of a page. Each load parks a
 * callback under its call order, and the tests settle them one by one in the order they need.
 */
import { expect, test } from 'vitest'
import { Page } from '.'

/** Each of its loads ends when the test says so. */
class SlowPage extends Page {
  private readonly ends: ((failure?: Error) => void)[] = []

  protected override load() {
    return new Promise<void>((resolve, reject) => {
      this.ends.push((failure) => (failure ? reject(failure) : resolve()))
    })
  }

  async end(index: number, failure?: Error) {
    this.ends[index]?.(failure)
    // A timer fires after the pending promise callbacks, so the page has dealt with the outcome
    // before its state is read.
    await new Promise((resolve) => setTimeout(resolve))
    return this.loadState
  }
}

const late = new Error('late')

test('a page waits for what it was started for last', async () => {
  const page = new SlowPage()
  void page.start()
  void page.start()
  expect(await page.end(0)).toBe('loading')
  expect(await page.end(1, late)).toBe('failed')
})

test('what a refresh has brought stays, though the first try fails at last', async () => {
  const page = new SlowPage()
  void page.start()
  void page.refresh()
  expect(await page.end(1)).toBe('ready')
  // A refresh doesn't raise the start count, so only the state 'ready' keeps the late error out.
  expect(await page.end(0, late)).toBe('ready')
})
