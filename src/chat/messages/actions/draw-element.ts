import { toPng } from 'html-to-image'
import { readFileAsDataUrl } from '../../../sessions/attachments/data-url'
import { monoFontOptions, uiFontOptions } from '../../../theme/fonts/font-options'
import { findFontFile } from '../../../theme/fonts/fonts'

/** Answers the address of a picture of the element. */
export async function drawElement(source: HTMLElement): Promise<string> {
  const backgroundColor =
    getComputedStyle(document.documentElement).getPropertyValue('--surface-background').trim() ||
    getComputedStyle(document.body).backgroundColor
  const copy = source.cloneNode(true) as HTMLElement
  copy.style.width = `${source.offsetWidth}px`
  for (const control of copy.querySelectorAll('[data-message-actions="true"], [data-markdown="table-toolbar"], [data-md-action]'))
    control.remove()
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
  stage.append(await describeLoadedFonts(), picture)
  document.body.append(stage)
  // Nor can its tables: it is as wide as the widest of them.
  const beyond = Array.from(copy.querySelectorAll('[data-markdown="table-scroll"]'), (table) => table.scrollWidth - table.clientWidth)
  copy.style.width = `${source.offsetWidth + Math.max(0, ...beyond)}px`
  try {
    return await toPng(picture, { quality: 1, pixelRatio: 2, backgroundColor, preferredFontFormat: 'woff2' })
  } finally {
    stage.remove()
  }
}

/** The drawing looks for fonts in the style sheets, and those of the application are in none. This one means nothing to the page. */
async function describeLoadedFonts(): Promise<HTMLStyleElement> {
  const sources = [...uiFontOptions, ...monoFontOptions].flatMap(({ source }) => source ?? [])
  const rules = Array.from(document.fonts, async ({ family, weight, status }) => {
    const source = status === 'loaded' && sources.find((known) => known.family === family.replaceAll('"', ''))
    if (!source) return ''
    const file = await findFontFile(source, Number(weight))
    const address =
      typeof file === 'string' ? file : `url("${await readFileAsDataUrl(new File([file], family), 'font/woff2')}") format('woff2')`
    return `@font-face { font-family: "${source.family}"; font-weight: ${weight}; src: ${address}; }`
  })
  const style = document.createElement('style')
  style.media = 'not all'
  style.textContent = (await Promise.all(rules)).join('\n')
  return style
}
