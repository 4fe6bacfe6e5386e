/*
 * Draws an element to a PNG and saves it, through the editor when the app runs inside one and as a
 * file otherwise. One toast follows the whole run, from loading to its outcome.
 */
import { translateNow } from '../../../i18n/translate-now'
import { dataUrlToBytes } from '../../../lib/data-url-bytes'
import { getRuntimeApis } from '../../../runtime/apis'
import { saveFile } from '../../../runtime/files/save-file'
import { toast } from '../../../ui/toast'

/** Saves an element of a message as a picture, and says how that went. Never rejects. */
export async function exportMessageImage(source: HTMLElement, messageId: string): Promise<void> {
  // Passing this id on replaces the loading toast instead of adding a second one.
  const id = toast.loading(translateNow('chat.messageBody.actions.savingImage'))
  try {
    // Loaded on demand, and inside the try, so a failed load is reported like a failed drawing.
    const { drawElement } = await import('./draw-element')
    const isSaved = await saveImage(`message-${messageId}.png`, await drawElement(source))
    if (isSaved) toast.success(translateNow('chat.messageBody.toast.imageSaved'), { id })
    else toast.dismiss(id)
  } catch (error) {
    console.error('Failed to generate image:', error)
    toast.error(translateNow('chat.messageBody.toast.generateImageFailed'), { id })
  }
}

/** False when the user has thought better of it. */
async function saveImage(fileName: string, dataUrl: string): Promise<boolean> {
  const editor = getRuntimeApis()?.editor
  if (editor) {
    const answer = await editor.saveImage({ fileName, dataUrl })
    if (answer && 'canceled' in answer) return false
    if (answer && 'saved' in answer && answer.saved) return true
    // No answer at all counts as a failure too; only a cancelled dialog ends quietly.
    throw new Error((answer && 'error' in answer && answer.error) || 'Failed to save image in VS Code')
  }
  const bytes = dataUrlToBytes(dataUrl)
  if (!bytes?.length) throw new Error('The picture is empty')
  await saveFile(new Blob([bytes], { type: 'image/png' }), fileName)
  return true
}
