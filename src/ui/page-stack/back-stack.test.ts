// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { backStack } from './back-stack'

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

test('a browser that is late with a step of ours closes nothing', async () => {
  backStack.start()
  const go = history.go.bind(history)
  // Each step back now reaches the browser 500 ms late.
  vi.spyOn(history, 'go').mockImplementation((steps) => void setTimeout(() => go(steps), 500))
  const close = backStack.open({ leave: vi.fn() })
  await pause(50)
  close()
  // The step of the closed layer is still under way when the next layer opens. Its late popstate
  // must count as the stack's own, not as the user's.
  await pause(350)
  const leave = vi.fn()
  backStack.open({ leave })
  await pause(1500)
  expect(leave).not.toHaveBeenCalled()

  vi.restoreAllMocks()
  history.back()
  await expect.poll(() => leave.mock.calls.length).toBe(1)
})

test('two steps that the browser tells of at once close two layers', async () => {
  const closed: string[] = []
  for (const name of ['lower', 'upper']) {
    const close = backStack.open({ leave: () => void (closed.push(name), close()) })
  }
  await pause(50)
  // One popstate tells of both steps, so the stack has to count them by the difference in height.
  history.go(-2)
  await expect.poll(() => closed).toEqual(['upper', 'lower'])
})
