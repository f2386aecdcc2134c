/** The suffixes that each picture stands for. */
const pictures: Record<string, string[]> = {
  access: ['mdb'],
  avi: ['avi'],
  bmp: ['bmp'],
  eml: ['eml'],
  excel: ['xls', 'xlsx'],
  folder: ['folder'],
  gif: ['gif'],
  html: ['html'],
  jpg: ['jpg', 'jpeg'],
  mov: ['mov'],
  mp3: ['mp3'],
  music: ['wav', 'ape', 'aac', 'flac', 'mid', 'ogg'],
  pdf: ['pdf'],
  png: ['png'],
  ppt: ['ppt'],
  pptx: ['pptx'],
  rar: ['rar'],
  swf: ['swf'],
  txt: ['txt'],
  unknown: ['unknown'],
  video: ['mp4', 'flv', 'mkv', '3gp'],
  wmv: ['wmv'],
  word: ['doc', 'docx'],
  zip: ['zip', 'gzip', '7z'],
}

/** The picture for a suffix: ".backup.zip" gives that of ".zip". */
export function fileTypePicture(suffix: string) {
  const parts = suffix.split('.').slice(1)
  for (const part of parts) {
    const found = Object.keys(pictures).find((picture) => pictures[picture]?.includes(part))
    if (found) return found
  }
  return 'file'
}
