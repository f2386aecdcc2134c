/*
 * Takes in uploads and answers with files and pictures. An upload is stored in store.files under a
 * new guid, and the reply holds the addresses by which the download handler finds it again.
 * Pictures of users and products come from the same store where there is one, and are drawn on the
 * spot otherwise. Brand pictures are always drawn, as bitmaps built byte by byte.
 */
import { randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import { existing, jsonReply, Refusal, type Area, type Exchange, type Reply } from '../calls.ts'
import { mainPictureOf, product } from '../data/modules/product.ts'
import { productPicture } from '../data/product-pictures.ts'
import { products } from '../data/products.ts'
import type { Store } from '../store.ts'
import type { StoredFile } from '../stored-file.ts'
import { formatDateTime } from '../texts.ts'

/** The app often sends a picture without its type. */
const pictureTypes: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.webp': 'image/webp',
}

/** Files are sent with a token and fetched without one: their guids cannot be guessed. */
export default (store: Store): Area => {
  const download = ({ path }: Exchange): Reply => {
    // The last part of the path is the guid and the one before it the kind. Both must fit: a file
    // of kind 5 isn't found under kind 6. Thumbnails use this too and get the whole picture.
    const file = store.files.get(path.split('/').at(-1) ?? '')
    if (!file || !path.endsWith(`/${file.kind}/${file.guid}`))
      throw new Refusal(404, { zh: '没有这个文件', en: 'There is no such file' })
    return fileReply(file)
  }

  return {
    '/file/upload/*': {
      method: 'POST',
      async answer(exchange) {
        // The result isn't used: the call stands here for the token, ahead of any work on the
        // form.
        exchange.caller()
        const kind = exchange.path.split('/').at(-1) ?? ''
        // The kind becomes a part of the addresses in the reply, and the download compares it as
        // text. At least one digit is needed, so an empty kind is refused.
        if (!/^-?\d+$/.test(kind)) {
          throw new Refusal(400, {
            zh: '上传类型应为整数',
            en: 'The kind of the upload must be a whole number',
          })
        }
        const upload = await readUpload(exchange)
        const suffix = extname(upload.name)
        // The extension goes before the type that was sent: photo.PNG becomes image/png even if it
        // came without one. Extensions not in the table keep the sent type.
        const file: StoredFile = {
          guid: randomUUID(),
          kind,
          name: upload.name,
          type: pictureTypes[suffix.toLowerCase()] ?? upload.type,
          content: Buffer.from(await upload.arrayBuffer()),
          note: exchange.query.get('subId') ?? '',
        }
        store.files.set(file.guid, file)
        const isPicture = file.type.startsWith('image/')
        // The suffix goes back as it was sent, capitals included. For anything but pictures the
        // spread of false adds no thumb_url.
        return jsonReply({
          name: file.name,
          guid: file.guid,
          size: file.content.length,
          suffix,
          date: formatDateTime(new Date()),
          url: `/file/download/${kind}/${file.guid}`,
          ...(isPicture && { thumb_url: `/file/thumb/${kind}/${file.guid}` }),
        })
      },
    },
    '/file/download/*': { method: 'GET', answer: download },
    '/file/thumb/*': { method: 'GET', answer: download },

    '/file/image/avatar': {
      method: 'GET',
      answer({ query }) {
        const code = query.get('user_code') ?? ''
        const account = existing(store.accounts.get(code), `用户 ${code}`, `user ${code}`)
        const file = store.files.get(account.avatarGuid)
        return file ? fileReply(file) : svgReply(drawAvatar(account.user))
      },
    },

    '/file/thumbnail': {
      method: 'GET',
      answer({ query }) {
        // A missing parameter is null, which Number turns into 0.
        const id = Number(query.get('product_id'))
        const records = store.recordsOf(product)
        const row = records.find(id)
        const specs = row ? records.rowsOf('spec', row) : []
        const specId = Number(query.get('spec_id'))
        const spec = specs.find(({ productspecid }) => productspecid === specId)
        const main = row && mainPictureOf(records, row, spec)
        // Without a main picture the key is the text 'undefined', under which no guid is stored,
        // so the drawing below takes over.
        const upload = store.files.get(`${main?.imageguid}`)
        if (upload) return fileReply(upload)
        // Drawings exist only for the products in this list; another id without an upload is
        // refused.
        const drawn = products.find((item) => item.id === id)
        return svgReply(productPicture(existing(drawn, '产品图片', 'picture of the product')))
      },
    },

    // Answers the key of a picture that a record has in one of its fields.
    '/file/field-image': {
      method: 'GET',
      answer({ query }) {
        const key = query.get('image_str') ?? ''
        // The whole key is compared: product-12 fits the product with id 12 alone.
        const product = products.find(({ id }) => key === `product-${id}`)
        // The app gets nothing but bytes, by which a browser knows a bitmap and no drawing.
        const { id } = existing(product, `图片 ${key}`, `picture ${key}`)
        return { type: 'image/bmp', content: drawBrand(id) }
      },
    },

    '/file/brand-image': {
      method: 'GET',
      answer: ({ query }) => ({ type: 'image/bmp', content: drawBrand(Number(query.get('id'))) }),
    },
  }
}

export async function readUpload({ content, headers }: Exchange): Promise<File> {
  try {
    // Response brings the platform's parser for forms. It needs the original content type, which
    // holds the boundary between the parts.
    const form = await new Response(new Uint8Array(content), {
      headers: { 'content-type': headers['content-type'] ?? '' },
    }).formData()
    const upload = form.get('upload')
    // A plain text field of this name is a string and no File, so it falls through to the refusal.
    if (upload instanceof File) return upload
  } catch {
    // Refused below, like a form without the file.
  }
  throw new Refusal(400, {
    zh: '应以 multipart 表单字段 upload 上传文件',
    en: 'The file must be sent in the field upload of a multipart form',
  })
}

function fileReply({ name, type, content }: StoredFile): Reply {
  // A header can't carry Chinese characters as they are, so the name is percent-encoded in the
  // form marked with an asterisk.
  const disposition = `attachment; filename*=UTF-8''${encodeURIComponent(name)}`
  return { type, content, headers: { 'content-disposition': disposition } }
}

const svgReply = (content: string): Reply => ({ type: 'image/svg+xml', content })

/** A ring in the brand's colour, as a bitmap: the app shows the bytes without knowing their type. */
function drawBrand(id: number): Buffer {
  const side = 64
  // 54 bytes are the 14 of the file header and the 40 of the picture header. The pixels follow at
  // once, so the length of the head is also their offset, written at 10.
  const head = Buffer.alloc(54)
  head.write('BM')
  head.writeUInt32LE(head.length, 10)
  head.writeUInt32LE(40, 14)
  head.writeInt32LE(side, 18)
  head.writeInt32LE(side, 22)
  head.writeUInt16LE(1, 26)
  // Three bytes for each pixel. Rows of a bitmap must fill multiples of 4 bytes: 64 × 3 = 192
  // does, so no padding is written. Another side may need it.
  head.writeUInt16LE(24, 28)
  // In the order of a bitmap: blue, green, red. The remainder keeps each part below 200, apart
  // from the white around it: id 3 gives 270, 150, 420 and so 70, 150, 20.
  const colour = [id * 90, id * 50, id * 140].map((part) => part % 200)
  const white = [255, 255, 255]
  const pixels = Array.from({ length: side * side }, (_, index) => {
    const [x, y] = [index % side, Math.floor(index / side)]
    // The distance from the middle decides. Index 2100 is x 52, y 32, at distance 20, and gets the
    // colour; the middle itself, at 0, stays white.
    const radius = Math.hypot(x - side / 2, y - side / 2)
    return radius > 14 && radius < 26 ? colour : white
  })
  return Buffer.concat([head, Buffer.from(pixels.flat())])
}

/**
 * The id sets the hue, so a user keeps his colour: id 6 gives 402 and so 42 degrees. The letter is
 * the last of the name.
 */
function drawAvatar({ id, name }: { id: number; name: string }): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64" width="128" height="128">
<rect width="64" height="64" fill="hsl(${(id * 67) % 360} 45% 48%)"/>
<text x="32" y="41" font-family="sans-serif" font-size="26" fill="#fff" text-anchor="middle">${name.at(-1)}</text>
</svg>`
}
