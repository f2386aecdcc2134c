/*
 * Builds the bytes of sample files in memory, without reading anything from disk. `contents` maps
 * a file extension to a builder, so its keys are the types that can be asked for. The pictures are
 * drawn once on loading and the same buffers are handed out again, while text, price list and PDF
 * are built on each call.
 */
import { crc32, deflateSync } from 'node:zlib'

const pictures = ['b98a56', '8d6e63', 'a1887f', 'c49a6c'].map(drawCarton)

/** What lies in the sample company's files. The ones of a kind are alike but for their titles. */
export const contents = {
  txt: (title: string) =>
    Buffer.from(`${title}\n\n请以最新版本为准。\nThe latest version applies.\n`),
  csv: () => Buffer.from(priceList(40)),
  // A fixed ASCII line in place of the title, because `pdf` counts characters as bytes.
  pdf: () => pdf('Lanxu Trading Co., Ltd.'),
  // The length of the title picks the colour: "Artwork" has 7 characters, 7 % 4 is 3, so it gets
  // the last one.
  png: (title: string) => pictures[title.length % pictures.length] ?? pdf(title),
}

/**
 * Keep it ASCII: the size of the long price list is reckoned from the characters of one line.
 */
const priceLine = 'LX-1001,Stainless steel frying pan 28 cm,PCS,6.85,12,EXW Ningbo\r\n'

export const priceList = (lines: number) => priceLine.repeat(lines)

/** One page with one line. */
function pdf(text: string): Buffer {
  const drawing = `BT /F1 24 Tf 72 740 Td (${text}) Tj ET`
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>',
    `<</Length ${drawing.length}>>stream\n${drawing}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ]
  let body = '%PDF-1.4\n'
  // Each place is taken before its object is appended. The first is 9, the length of the header,
  // and is written as 0000000009; every entry must be 20 bytes long.
  const places = objects.map((object, index) => {
    const place = body.length
    body += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${`${place}`.padStart(10, '0')} 00000 n \n`
  })
  // Six entries: the free one that must come first, and the five objects.
  const table = `xref\n0 6\n0000000000 65535 f \n${places.join('')}`
  return Buffer.from(
    `${body}${table}trailer\n<</Size 6/Root 1 0 R>>\nstartxref\n${body.length}\n%%EOF\n`,
  )
}

/** A taped carton before a wall. */
function drawCarton(colour: string): Buffer {
  const side = 96
  // A PNG row starts with a filter byte, here 0 for none, followed by three bytes per pixel.
  const line = (...parts: [width: number, colour: string][]) =>
    Buffer.concat([
      Buffer.alloc(1),
      ...parts.map(([width, hex]) => Buffer.alloc(width * 3, Buffer.from(hex, 'hex'))),
    ])
  const wall = line([side, 'eceff1'])
  // The widths must add up to `side`: 16 + 28 + 8 + 28 + 16 = 96.
  const carton = line([16, 'eceff1'], [28, colour], [8, 'f5e6c8'], [28, colour], [16, 'eceff1'])
  const lines = Array.from({ length: side }, (_, y) => (y > 22 && y < 78 ? carton : wall))
  const head = Buffer.alloc(13)
  head.writeUInt32BE(side, 0)
  head.writeUInt32BE(side, 4)
  // Eight bits per channel, colour type 2 (RGB); the three bytes left at 0 are the standard
  // methods and no interlacing.
  head.set([8, 2], 8)
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', head),
    chunk('IDAT', deflateSync(Buffer.concat(lines))),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

/**
 * The length counts the data alone, but the checksum covers the name as well.
 */
function chunk(name: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(name), data])
  const length = Buffer.alloc(4)
  length.writeUInt32BE(data.length)
  const sum = Buffer.alloc(4)
  sum.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, sum])
}
