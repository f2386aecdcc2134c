export function toBase64(bytes: Uint8Array): string {
  const pieces = []
  // A call takes only so many arguments, and it is quickest with few.
  for (let at = 0; at < bytes.length; at += 0x400) {
    pieces.push(String.fromCharCode(...bytes.subarray(at, at + 0x400)))
  }
  return btoa(pieces.join(''))
}

export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i)
  return bytes
}
