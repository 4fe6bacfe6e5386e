import type { PageCapture } from '../browser/page-view/capture-page'
import type { PageMarks } from './page-marks'

/** Models look at pictures in smaller sizes than screens have. */
const widest = 1_600

/** The captured page with the marks on it. Null when the picture can't be read. */
export async function drawMarks({ base64, mime }: PageCapture, marks: PageMarks, color: string): Promise<File | null> {
  try {
    const picture = new Image()
    picture.src = `data:${mime};base64,${base64}`
    await picture.decode()
    const scale = Math.min(1, widest / picture.naturalWidth)
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.floor(picture.naturalWidth * scale))
    canvas.height = Math.max(1, Math.floor(picture.naturalHeight * scale))
    const pen = canvas.getContext('2d')!
    // A page without a ground of its own is white.
    pen.fillStyle = '#fff'
    pen.fillRect(0, 0, canvas.width, canvas.height)
    pen.drawImage(picture, 0, 0, canvas.width, canvas.height)

    // From here on in the page's own pixels.
    pen.scale(canvas.width / marks.viewport.width, canvas.height / marks.viewport.height)
    pen.strokeStyle = pen.fillStyle = color
    pen.lineJoin = pen.lineCap = 'round'
    pen.lineWidth = 2.5
    for (const { x, y, width, height } of [...marks.elements.map(({ bounds }) => bounds), ...marks.regions]) {
      pen.globalAlpha = 0.16
      pen.fillRect(x, y, width, height)
      pen.globalAlpha = 1
      pen.strokeRect(x, y, width, height)
    }
    pen.lineWidth = 3.5
    for (const points of marks.strokes) {
      pen.beginPath()
      for (const { x, y } of points) pen.lineTo(x, y)
      pen.stroke()
    }
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', 0.85))
    return blob && new File([blob], `browser-annotation-${Date.now()}.jpg`, { type: 'image/jpeg' })
  } catch {
    return null
  }
}
