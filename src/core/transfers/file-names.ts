const UNITS = ['KB', 'MB', 'GB', 'TB', 'PB']

/** A size for users, in the unit that it exceeds. */
export function formatFileSize(bytes: number | null | undefined, decimals = 1): string {
  if (!bytes || bytes <= 1024) return `${bytes ?? 0} Byte`
  const unit = UNITS.findLastIndex((_, index) => bytes > 1024 ** (index + 1))
  return `${(bytes / 1024 ** (unit + 1)).toFixed(decimals)} ${UNITS[unit]}`
}

/** ".gz" for "a.tar.gz"; a name without a dot is its own extension. */
export function getFileExtension(name: string | null | undefined): string {
  if (!name) return ''
  const dot = name.lastIndexOf('.')
  return dot < 0 ? name : name.slice(dot)
}

/** A name as the last part of a path: what lies before a stroke in it would count as a folder. */
export const asPathPart = (name: string) => name.replaceAll('/', '_')

/** The file's name in a path or an address, of several dotted parts only the last two. */
export function shortFileName(path: string | null | undefined): string {
  if (!path) return ''
  return path
    .slice(path.lastIndexOf('/') + 1)
    .split('.')
    .slice(-2)
    .join('.')
}
