/** An app for Android. */
export const packageType = 'application/vnd.android.package-archive'

/**
 * Keys are lower case and have no dot, because the lookup cuts off the extension and lowers it
 * first; an entry written as ".PDF" would not be found.
 */
const types: Record<string, string> = {
  apk: packageType,
  bmp: 'image/bmp',
  csv: 'text/csv',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  eml: 'message/rfc822',
  gif: 'image/gif',
  heic: 'image/heic',
  heif: 'image/heif',
  htm: 'text/html',
  html: 'text/html',
  jfif: 'image/jpeg',
  jpeg: 'image/jpeg',
  jpg: 'image/jpeg',
  m4a: 'audio/mp4',
  mov: 'video/quicktime',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  pdf: 'application/pdf',
  png: 'image/png',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  rar: 'application/vnd.rar',
  svg: 'image/svg+xml',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  txt: 'text/plain',
  wav: 'audio/wav',
  webp: 'image/webp',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  zip: 'application/zip',
}

/** The media type that a file's name stands for, if it is a common one. */
export function fileTypeOf(name: string): string | undefined {
  // Only the last extension counts: "a.tar.ZIP" gives "zip". Without a dot lastIndexOf returns -1,
  // so the slice starts at 0 and the whole name is looked up, which makes a bare "pdf" a PDF.
  return types[name.slice(name.lastIndexOf('.') + 1).toLowerCase()]
}
