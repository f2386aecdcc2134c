interface MultipartPart {
  name: string
  fileName: string
  type?: string
  content: Blob
}

/** A form with files, as a Blob of its parts: not every web view can read back a `FormData`. */
export function multipartBody(parts: MultipartPart[]): { body: Blob; contentType: string } {
  const boundary = `form-${crypto.randomUUID()}`
  const pieces = parts.flatMap(({ name, fileName, type, content }) => [
    `--${boundary}\r\n`,
    `Content-Disposition: form-data; name="${quoted(name)}"; filename="${quoted(fileName)}"\r\n`,
    `Content-Type: ${printable(type || content.type) || 'application/octet-stream'}\r\n\r\n`,
    content,
    '\r\n',
  ])
  return {
    body: new Blob([...pieces, `--${boundary}--\r\n`]),
    contentType: `multipart/form-data; boundary=${boundary}`,
  }
}

/** Names stand in UTF-8 as they are; only what would end them is replaced, as browsers do. */
function quoted(name: string) {
  return name.replace(/[\r\n"]/g, encodeURIComponent)
}

/** A type that holds line breaks or the like is none. */
function printable(type: string) {
  return /^[ -~]*$/.test(type) ? type.toLowerCase() : ''
}
