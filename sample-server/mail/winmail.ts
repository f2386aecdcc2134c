const signature = 0x223e9f78
const newFile = 0x9002
const fileName = 0x8010
const fileContent = 0x800f

/** The files in a "winmail.dat"; none when it can't be read. */
export function readWinmail(data: Buffer): { name: string; content: Buffer }[] {
  const files: { name: string; content: Buffer }[] = []
  if (data.length < 6 || data.readUInt32LE() !== signature) return files
  // Each attribute: a level, its id, its length, its value and a sum.
  for (let at = 6; at + 9 < data.length;) {
    const id = data.readUInt16LE(at + 1)
    const length = data.readUInt32LE(at + 5)
    const value = data.subarray(at + 9, at + 9 + length)
    const file = files.at(-1)
    if (id === newFile) files.push({ name: 'attachment', content: Buffer.alloc(0) })
    if (file && id === fileName) file.name = decodeName(value)
    if (file && id === fileContent) file.content = value
    at += 9 + length + 2
  }
  return files
}

function decodeName(value: Buffer) {
  return new TextDecoder('gbk').decode(value).replace(/\0.*$/, '').split(/[/\\]/).at(-1) ?? ''
}
