import { unescapeHtml } from './parsing/escape-html'
import type { typesetFormula } from './formula-typesetter'

// Puts typeset formulas where math-extension.ts left their source. One that can't be read stays as it was written.

let typesetter: typeof typesetFormula | null = null
let loading: Promise<void> | null = null

/** By place and source: a formula in a text that grows is set once. */
const typeset = new Map<string, string | null>()
const mostTypeset = 2_000

/** In characters. What is longer stays text: typesetting it would hold up the whole window. */
const longestFormula = 3_000
const longestTogether = 20_000

const marked = /<span data-md-math="(inline|display)">([^<]*)<\/span>/g

/** Behind these a line may end: lists have no blanks in Chinese, "$a=1$，$b=2$". */
const lineEnds = String.raw`\p{Lo},、。，；：！？）`
const beside = String.raw`[^\s<>&;${lineEnds}]`
const short = '<span data-md-math="inline">[^<]{1,24}</span>'
/** Short ones with what they touch, as in "5 $\mu$m" and "H$_2$O": browsers break lines beside each formula, as beside a picture. */
const touching = new RegExp(String.raw`(?<=([${lineEnds}])|)${beside}?${short}(?:${beside}{0,12}${short}){0,6}[^\s<&\p{Lo}]?`, 'gu')

export function hasFormulas(html: string): boolean {
  return html.includes('data-md-math=')
}

export function isTypesetterLoaded(): boolean {
  return typesetter !== null
}

/** Also settles when that fails: formulas then stay text, and the next one tries again. */
export function loadTypesetter(): Promise<void> {
  loading ??= import('./formula-typesetter')
    .then((module) => {
      typesetter = module.typesetFormula
    })
    .catch((error: unknown) => {
      loading = null
      console.warn('Formulas stay text, because their typesetter did not load', error)
    })
  return loading
}

/** Expects sanitised markup and answers such. */
export function typesetFormulas(html: string): string {
  if (!typesetter || !hasFormulas(html)) return html
  const typesetOne = typesetter
  let length = 0
  const kept = html.replace(touching, (together, lineEnd) => {
    return `${lineEnd ? '<wbr>' : ''}<span class="whitespace-nowrap">${together}</span>`
  })
  return kept.replace(marked, (written: string, place: string, escaped: string) => {
    length += escaped.length
    if (escaped.length > longestFormula || length > longestTogether) return written
    const key = `${place} ${escaped}`
    let result = typeset.get(key)
    if (result === undefined) {
      result = typesetOne(texOf(unescapeHtml(escaped)), place === 'display')
      if (typeset.size >= mostTypeset) typeset.clear()
      typeset.set(key, result)
    }
    return result ?? written
  })
}

/** The source without its dollar signs or brackets. */
function texOf(source: string): string {
  const size = source.startsWith('$') && !source.startsWith('$$') ? 1 : 2
  return source.slice(size, -size).trim()
}
