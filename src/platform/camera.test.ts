/*
 * Runs `openCamera` against a faked `navigator` to see which camera stays on, with `running` as
 * the shared record: `getUserMedia` adds to it and a track's `stop` takes away.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

/** A device with cameras of these names; the system takes the first unless told. Answers which are on. */
function useDevice(names: string[]) {
  const running: string[] = []
  vi.stubGlobal('navigator', {
    mediaDevices: {
      enumerateDevices: async () =>
        names.map((label) => ({ kind: 'videoinput', label, deviceId: label })),
      async getUserMedia({ video }: { video: { deviceId?: { exact: string } } }) {
        const deviceId = video.deviceId?.exact ?? names[0] ?? ''
        running.push(deviceId)
        const track = {
          getSettings: () => ({ deviceId }),
          getCapabilities: () => ({}),
          addEventListener() {},
          stop: () => running.splice(running.indexOf(deviceId), 1),
        }
        return { getVideoTracks: () => [track] }
      },
    },
  })
  return running
}

// `camera.ts` remembers the best camera in a module variable, so each case needs a fresh import.
beforeEach(() => vi.resetModules())
afterEach(() => vi.unstubAllGlobals())

// The number is an index into the names: in the first row "Triple" at 3 beats "Dual Wide" at 2,
// and in the last no name matches, so the system's first stays.
test.each([
  [['Back Camera', 'Front Camera', 'Back Dual Wide Camera', 'Back Triple Camera'], 3],
  [['后置相机', '前置相机', '后置超广角相机', '后置双广角相机'], 3],
  [['camera2 2, facing back', 'camera2 1, facing front', 'camera2 0, facing back'], 2],
  [['Back Camera', 'Front Camera'], 0],
])('of %j the one with all lenses is opened', async (names, best) => {
  const running = useDevice(names)
  const { openCamera } = await import('./camera')
  // The second round starts from the remembered camera, if one was found.
  for (let time = 0; time < 2; time++) {
    const camera = await openCamera({ width: 1920 })
    expect(running).toEqual([names[best]])
    camera.close()
  }
  const chosen = await openCamera({ id: names[1], width: 1920 })
  expect(chosen.id).toBe(names[1])
})
