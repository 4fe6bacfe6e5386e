import { isMobileSurface } from '../../runtime/surface'
import { unescapeHtml } from '../parsing/escape-html'
import { requestHighlight } from './highlight-client'
import { sanitizeMarkdownHtml } from '../parsing/sanitize'

/** As the parser writes them. */
const codeBlock = /<pre><code(?: class="language-([^"]*)")?>([^<]*)<\/code><\/pre>/g

/** Longer code stays plain, in characters: a phone takes ten times as long. */
const longestCode = 300_000
const longestCodeOnPhones = 60_000

/** Whether colours could still be added. */
export function hasPlainCode(html: string): boolean {
  return html.includes('<pre><code') && Array.from(html.matchAll(codeBlock)).some(([, language]) => language !== 'mermaid')
}

/**
 * Colours every code block of sanitised markup. Diagrams are left alone; code for which there are no colours stays as it is.
 * `transient`: the text still grows, so the colours are not worth keeping.
 */
export async function highlightCodeBlocksInHtml(html: string, transient = false): Promise<string> {
  const blocks = Array.from(html.matchAll(codeBlock))
  if (blocks.length === 0) return html
  const replacements = await Promise.all(
    blocks.map(([block, language = '', code = '']) =>
      highlightBlock(block, unescapeHtml(language).toLowerCase() || 'text', code, transient),
    ),
  )
  const pieces: string[] = []
  let end = 0
  blocks.forEach((block, index) => {
    pieces.push(html.slice(end, block.index), replacements[index] ?? block[0])
    end = block.index + block[0].length
  })
  return pieces.join('') + html.slice(end)
}

async function highlightBlock(block: string, language: string, escapedCode: string, transient: boolean): Promise<string> {
  if (language === 'mermaid') return block
  const code = unescapeHtml(escapedCode)
  if (code.length > (isMobileSurface() ? longestCodeOnPhones : longestCode)) return nameLanguage(block, language)
  const highlighted = await requestHighlight(code, language, { transient })
  return highlighted === null ? block : nameLanguage(sanitizeMarkdownHtml(highlighted), language)
}

export function nameLanguage(block: string, language: string): string {
  return block.replace(/^<pre/, () => `<pre data-md-lang="${escapeName(language)}"`)
}

function escapeName(language: string): string {
  return language.replace(/[&"<>]/g, '')
}
