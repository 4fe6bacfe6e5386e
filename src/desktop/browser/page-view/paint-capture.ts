import type { PageCapture } from './capture-page'

/** Models look at pictures in smaller sizes than screens have. */
const longestSide = 1_600
/** Of the encoded picture. Some refuse larger ones, and with them every later message of the session. */
const mostLetters = 2_000_000

/** The picture on a canvas of its own, in a size for models. */
export async function paintCapture({ base64, mime }: PageCapture): Promise<{ canvas: HTMLCanvasElement; pen: CanvasRenderingContext2D }> {
  const picture = new Image()
  picture.src = `data:${mime};base64,${base64}`
  await picture.decode()
  const { naturalWidth, naturalHeight } = picture
  const scale = Math.min(1, longestSide / Math.max(naturalWidth, naturalHeight))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.floor(naturalWidth * scale))
  canvas.height = Math.max(1, Math.floor(naturalHeight * scale))
  const pen = canvas.getContext('2d')!
  // A page without a ground of its own is white.
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return { canvas, pen }
}

/** The same picture where it is small enough. */
export async function shrinkCapture(capture: PageCapture): Promise<PageCapture> {
  if (Math.max(capture.width, capture.height) <= longestSide && capture.base64.length <= mostLetters) return capture
  const { canvas } = await paintCapture(capture)
  const [, base64 = ''] = canvas.toDataURL('image/jpeg', 0.85).split(',')
  return { base64, mime: 'image/jpeg', width: canvas.width, height: canvas.height }
}
