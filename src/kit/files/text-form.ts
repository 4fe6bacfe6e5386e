/** How a file writes its text. Everybody holds and compares texts without it, and saving puts it back. */
export type TextForm = { hasByteOrderMark: boolean; lineBreak: '\n' | '\r\n' }

export const plainForm: TextForm = { hasByteOrderMark: false, lineBreak: '\n' }

const byteOrderMark = '\uFEFF'

/**
 * The text with "\n" between its lines. Where a file mixes its line breaks each "\r" stays a part of the text, so that saving
 * changes no line that nobody touched: an editor must then break lines at "\n" alone.
 */
export function readText(content: string): { text: string; form: TextForm } {
  const hasByteOrderMark = content.startsWith(byteOrderMark)
  const text = hasByteOrderMark ? content.slice(1) : content
  const isWindows = text.includes('\r\n') && !/(?<!\r)\n|\r(?!\n)/.test(text)
  if (!isWindows) return { text, form: { hasByteOrderMark, lineBreak: '\n' } }
  return { text: text.replaceAll('\r\n', '\n'), form: { hasByteOrderMark, lineBreak: '\r\n' } }
}

export function writeText(text: string, { hasByteOrderMark, lineBreak }: TextForm): string {
  const lines = lineBreak === '\r\n' ? text.replace(/\r?\n/g, '\r\n') : text
  return hasByteOrderMark ? byteOrderMark + lines : lines
}
