import { files } from '@/platform/files'

/** The paths of the log files in the documents folder, the newest first. */
export async function listLogFiles() {
  const days = await files.list('documents', 'log')
  const paths = days.map(async ({ name }) => {
    const folder = `log/${name}`
    return (await files.list('documents', folder)).map((file) => `${folder}/${file.name}`)
  })
  return (await Promise.all(paths)).flat().toSorted().toReversed()
}
