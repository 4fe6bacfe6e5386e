import { translateNow } from '../../../i18n/translate-now'
import { dataUrlToBytes } from '../../../lib/data-url-bytes'
import { getRuntimeApis } from '../../../runtime/apis'
import { saveFile } from '../../../runtime/files/save-file'
import { toast } from '../../../ui/toast'

/** Saves an element of a message as a picture, and says how that went. Never rejects. */
export async function exportMessageImage(source: HTMLElement, messageId: string): Promise<void> {
  const id = toast.loading(translateNow('chat.messageBody.actions.savingImage'))
  try {
    const isSaved = await saveImage(`message-${messageId}.png`, await drawElement(source))
    if (isSaved) toast.success(translateNow('chat.messageBody.toast.imageSaved'), { id })
    else toast.dismiss(id)
  } catch (error) {
    console.error('Failed to generate image:', error)
    toast.error(translateNow('chat.messageBody.toast.generateImageFailed'), { id })
  }
}

async function drawElement(source: HTMLElement): Promise<string> {
  const { toPng } = await import('html-to-image')
  const backgroundColor =
    getComputedStyle(document.documentElement).getPropertyValue('--surface-background').trim() ||
    getComputedStyle(document.body).backgroundColor
  const copy = source.cloneNode(true) as HTMLElement
  copy.style.width = `${source.offsetWidth}px`
  for (const control of copy.querySelectorAll('[data-message-actions="true"], [data-md-action]')) control.remove()
  // A picture can't be scrolled.
  for (const code of copy.querySelectorAll('[data-code-wrap]')) code.setAttribute('data-code-wrap', 'true')

  const picture = document.createElement('div')
  picture.dataset.messageImageExport = 'true'
  Object.assign(picture.style, { display: 'inline-block', padding: '24px', backgroundColor })
  picture.append(copy)
  // The copy must be laid out to be drawn, but nobody should see it.
  const stage = document.createElement('div')
  Object.assign(stage.style, { position: 'fixed', top: '0', opacity: '0', pointerEvents: 'none' })
  stage.inert = true
  stage.append(picture)
  document.body.append(stage)
  try {
    return await toPng(picture, { quality: 1, pixelRatio: 2, backgroundColor, preferredFontFormat: 'woff2' })
  } finally {
    stage.remove()
  }
}

/** False when the user has thought better of it. */
async function saveImage(fileName: string, dataUrl: string): Promise<boolean> {
  const editor = getRuntimeApis()?.editor
  if (editor) {
    const answer = await editor.saveImage({ fileName, dataUrl })
    if (answer && 'canceled' in answer) return false
    if (answer && 'saved' in answer && answer.saved) return true
    throw new Error((answer && 'error' in answer && answer.error) || 'Failed to save image in VS Code')
  }
  const bytes = dataUrlToBytes(dataUrl)
  if (!bytes?.length) throw new Error('The picture is empty')
  await saveFile(new Blob([bytes], { type: 'image/png' }), fileName)
  return true
}
