export type CopyResult = { ok: true; method: 'clipboard' | 'execCommand' } | { ok: false; error: string }

/** Copies in every host and says how it went; never throws. */
export async function copyTextToClipboard(text: string): Promise<CopyResult> {
  let refusal = ''
  try {
    if (navigator.clipboard?.writeText) {
      await navigator.clipboard.writeText(text)
      return { ok: true, method: 'clipboard' }
    }
  } catch (error) {
    refusal = error instanceof Error ? error.message : String(error)
  }
  if (copyThroughTextArea(text)) return { ok: true, method: 'execCommand' }
  return { ok: false, error: refusal || 'Clipboard access denied in current context' }
}

/** The old way, which web views allow where they refuse the clipboard interface. */
function copyThroughTextArea(text: string): boolean {
  if (typeof document === 'undefined' || !document.body) return false
  const focused = document.activeElement as HTMLElement | null
  const area = document.createElement('textarea')
  area.value = text
  area.readOnly = true
  Object.assign(area.style, { position: 'fixed', top: '-1000px', left: '-1000px' })
  document.body.append(area)
  try {
    area.select()
    area.setSelectionRange(0, text.length)
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    area.remove()
    // Somebody who copies while typing goes on typing.
    focused?.focus({ preventScroll: true })
  }
}

/** Copies formatted text. `plainText` replaces the markdown where only plain text can be pasted. */
export async function copyRichTextToClipboard(
  markdown: string,
  html: string,
  { plainText }: { plainText?: string } = {},
): Promise<CopyResult> {
  try {
    const forms: Record<string, string> = { 'text/plain': plainText ?? markdown, 'text/html': html }
    if (plainText === undefined && ClipboardItem.supports?.('text/markdown')) forms['text/markdown'] = markdown
    const blobs = Object.entries(forms).map(([type, content]) => [type, new Blob([content], { type })])
    await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))])
    return { ok: true, method: 'clipboard' }
  } catch {
    return copyTextToClipboard(plainText ?? markdown)
  }
}
