/*
 * Paints the user's marks over a captured page and makes a JPEG file of it. Marks are placed in
 * window pixels, so the pen is scaled once: on a canvas 1600 wide for a window of 800, x 100 lands
 * at 200.
 */
import type { PageCapture } from '../browser/page-view/capture-page'
import { paintCapture } from '../browser/page-view/paint-capture'
import type { PageMarks } from './page-marks'

/** The captured page with the marks on it. Null when the picture can't be read. */
export async function drawMarks(capture: PageCapture, marks: PageMarks, color: string): Promise<File | null> {
  try {
    const { canvas, pen } = await paintCapture(capture)
    // From here on in the page's own pixels.
    pen.scale(canvas.width / marks.viewport.width, canvas.height / marks.viewport.height)
    pen.strokeStyle = pen.fillStyle = color
    pen.lineJoin = pen.lineCap = 'round'
    pen.lineWidth = 2.5
    for (const { x, y, width, height } of [...marks.elements.map(({ bounds }) => bounds), ...marks.regions]) {
      // A faint filling leaves the content readable. The alpha goes back to 1 for the outline and
      // for the strokes further down.
      pen.globalAlpha = 0.16
      pen.fillRect(x, y, width, height)
      pen.globalAlpha = 1
      pen.strokeRect(x, y, width, height)
    }
    pen.lineWidth = 3.5
    for (const points of marks.strokes) {
      pen.beginPath()
      // On an empty path the first lineTo only sets the starting point, so no moveTo is needed.
      for (const { x, y } of points) pen.lineTo(x, y)
      pen.stroke()
    }
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', 0.85))
    return blob && new File([blob], `browser-annotation-${Date.now()}.jpg`, { type: 'image/jpeg' })
  } catch {
    return null
  }
}
