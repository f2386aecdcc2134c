/*
 * Checks the log's file names, line format and clean-up against the device's files, with a set
 * clock so that names and ages are exact. The tests share the log folder, so it is removed after
 * each.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { files } from '@/platform/files'
import { listLogFiles } from '../../../tests/unit/log-files.ts'
import { cleanUpOldLogFolders, logMessage } from '.'

afterEach(() => files.remove('documents', 'log'))

const logText = async () => {
  // The list comes newest first, so it is turned round to read the lines in the order written.
  const paths = (await listLogFiles()).toReversed()
  const texts = paths.map(async (path) => (await files.read('documents', path)).text())
  return (await Promise.all(texts)).join('')
}

it('writes whole lines in order, into a file of the second in a folder of the day', async () => {
  vi.setSystemTime(new Date(2024, 4, 6, 7, 8, 9, 12))
  await Promise.all([logMessage('first', 'its detail'), logMessage('second'), logMessage('third')])
  vi.setSystemTime(new Date(2024, 4, 6, 7, 8, 10))
  await logMessage('fourth')
  expect(await listLogFiles()).toEqual(['log/20240506/070810.log', 'log/20240506/070809.log'])
  expect(await logText()).toBe(
    [
      '2024-05-06 07:08:09.012: first\nits detail',
      '2024-05-06 07:08:09.012: second',
      '2024-05-06 07:08:09.012: third',
      '2024-05-06 07:08:10.000: fourth\n',
    ].join('\n'),
  )
})

it('removes the folders that are eight or more days old', async () => {
  vi.setSystemTime(new Date(2024, 2, 10))
  // On 10 March, 20240302 is exactly eight days old and goes, while 20240303 with seven stays;
  // names that don't begin with eight digits are passed over.
  const folders = ['20240301', '20240302', '20240303', '20240310', 'archive-2020', '2020']
  for (const folder of folders) await files.write('documents', `log/${folder}/1.log`, 'x')
  await cleanUpOldLogFolders()
  const left = (await files.list('documents', 'log')).map(({ name }) => name)
  expect(left.toSorted()).toEqual(['2020', '20240303', '20240310', 'archive-2020'])
})
