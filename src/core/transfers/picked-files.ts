import { refusal } from '@/core/requests'
import { translateKey } from '@/core/translations'

/**
 * What went wrong with a file that the user has chosen. Browsers refuse to read one that was changed since, which looks like
 * a failure of whatever wanted to read it.
 */
export async function reasonWithFile(file: File, error: unknown) {
  const isReadable = await file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    )
  return isReadable ? error : refusal(translateKey('common.file_changed', file.name))
}
