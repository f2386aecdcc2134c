// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { pages } from './pages'

const names = () => pages.open.map(({ name }) => name)

test('a page that takes its time opens once, and only where it was asked for', async () => {
  let arrive = () => {}
  // The route reads this variable when it loads, so each new promise assigned here holds back the
  // next push of '/record' until arrive runs.
  let arrival = new Promise<void>((resolve) => (arrive = resolve))
  pages.routes = {
    '/list': { page: async () => ({ default: {} }) },
    '/record': { page: () => arrival.then(() => ({ default: {} })) },
  }
  // Not awaited, since the promise of a push that opens a page settles only when that page closes.
  void pages.push('/list')
  await expect.poll(names).toEqual(['/list'])

  const left = pages.push('/record')
  pages.closeAll()
  arrive()
  expect(await left).toBeUndefined()
  expect(names()).toEqual([])

  // Another tab of the root screen.
  arrival = new Promise<void>((resolve) => (arrive = resolve))
  // The stack is empty before and after, so the opener is undefined both times; only the new
  // loading set makes this push give up.
  const elsewhere = pages.push('/record')
  pages.dropRequests()
  arrive()
  expect(await elsewhere).toBeUndefined()
  expect(names()).toEqual([])

  // What is asked for while a page closes is not asked for on that page.
  void pages.push('/list')
  await expect.poll(names).toEqual(['/list'])
  const [list] = pages.open
  let agree: (agreed: boolean) => void = () => {}
  if (list) {
    list.guard = () => new Promise((resolve) => (agree = resolve))
    // Marks the list as leaving before its guard answers, so the next push has no opener and still
    // matches once the list is gone.
    void pages.leave(list)
  }
  arrival = new Promise<void>((resolve) => (arrive = resolve))
  void pages.push('/record')
  agree(true)
  await expect.poll(names).toEqual([])
  arrive()
  await expect.poll(names).toEqual(['/record'])
  pages.closeAll()

  // The first push enters the name in the loading set at once, so the second ends with undefined.
  const taps = [pages.push('/record'), pages.push('/record')]
  expect(await taps[1]).toBeUndefined()
  await expect.poll(names).toEqual(['/record'])
})
