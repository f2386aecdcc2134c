import { nativeDevice } from './device'
import { isNative } from './runtime'
import { toBase64 } from './streams/base64'

/** Puts a photo among those of the phone, which asks the user if it has to; a browser has no such place. */
export async function keepInGallery(photo: File): Promise<void> {
  if (!isNative) return
  const data = toBase64(new Uint8Array(await photo.arrayBuffer()))
  await nativeDevice.keepPhoto({ name: photo.name, data })
}

/**
 * Writes a picture as a JPEG of a quality from 1 to 100, upright and without what the camera noted beside it. It gets
 * smaller only as long as it is at least as wide and as high as asked for.
 */
export async function compressPicture(
  picture: Blob,
  { quality, minWidth, minHeight }: { quality: number; minWidth: number; minHeight: number },
): Promise<Blob> {
  const source = await createImageBitmap(picture)
  const scale = Math.min(1, Math.max(minWidth / source.width, minHeight / source.height))
  const width = Math.round(source.width * scale)
  const height = Math.round(source.height * scale)
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('The picture is too large')
  context.imageSmoothingQuality = 'high'
  // A JPEG knows no transparency, which would turn black.
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  context.drawImage(source, 0, 0, width, height)
  source.close()
  return canvas.convertToBlob({ type: 'image/jpeg', quality: quality / 100 })
}
