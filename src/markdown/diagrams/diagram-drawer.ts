import { mixColors } from '../../theme/colors'
import type { ExpandedTheme } from '../../theme/theme-definition'
import type { RenderedDiagram } from '../decoration-context'
import { isDrawnWhole } from './diagram-source'
import type { LaidOutDiagram } from './diagram-worker'
import { layOutDiagram } from './diagram-worker-link'
import { sanitizeDrawing } from './sanitize-drawing'

// Most texts have no diagram: only render-diagram.ts loads this.

let lastDrawing = 0

/** Neither drawing nor text for a source that is no diagram, or none that can be drawn whole in a moment. */
export async function drawDiagram(source: string, mode: 'svg' | 'ascii', theme: ExpandedTheme): Promise<RenderedDiagram> {
  const { surface, interactive, primary } = theme.colors
  const colors = {
    bg: surface.background,
    fg: surface.foreground,
    muted: surface.mutedForeground,
    line: surface.mutedForeground,
    accent: primary.base,
    surface: surface.muted,
    border: interactive.borderHover,
  }
  const laidOut = await layOutDiagram({ source, colors, asText: mode === 'ascii' })
  if (!laidOut) return {}
  try {
    return checkDrawing(laidOut, surface.background)
  } catch {
    return {}
  }
}

function checkDrawing({ source, svg, text }: LaidOutDiagram, background: string): RenderedDiagram {
  const root = new DOMParser().parseFromString(svg, 'image/svg+xml').documentElement
  if (!root.querySelector('text') || !isDrawnWhole(source, root)) return {}
  return text === undefined ? { svg: finishDrawing(root, background) } : { ascii: text }
}

/** Needs nothing from the page, so that it also looks right as a file of its own. */
function finishDrawing(root: Element, background: string): string {
  fitMembers(root)
  inlineStyles(root)
  lastDrawing += 1
  renameIds(root, `mv-diagram-${lastDrawing}-`)
  root.setAttribute('font-family', 'Inter, system-ui, sans-serif')
  root.setAttribute('style', `background:${background}`)
  return sanitizeDrawing(root.outerHTML)
}

/** The boxes of classes are made for letters of this width, which not every font has that draws them. */
const memberLetter = 0.6

function fitMembers(root: Element): void {
  for (const text of root.querySelectorAll('text.mono')) {
    text.setAttribute('textLength', String(text.textContent.length * Number(text.getAttribute('font-size')) * memberLetter))
    text.setAttribute('lengthAdjust', 'spacingAndGlyphs')
  }
}

/**
 * The library writes a style sheet into the drawing, which would load fonts from the web and apply to the whole page.
 * What it says goes to the elements instead, with every variable as the colour it stands for.
 */
function inlineStyles(root: Element): void {
  const sheets = [...root.querySelectorAll('style')]
  const css = sheets
    .map((sheet) => sheet.textContent)
    .join('\n')
    .replace(/\/\*[\s\S]*?\*\/|@import\s+url\([^)]*\);/g, '')
  sheets.forEach((sheet) => sheet.remove())

  const variables = new Map<string, string>()
  for (const [name, value] of declarationsOf(root.getAttribute('style') ?? '')) variables.set(name, value)
  for (const [, selector = '', body = ''] of css.matchAll(/([^{}]+)\{([^{}]*)\}/g)) {
    const isRoot = selector.trim() === 'svg'
    for (const [name, value] of declarationsOf(body)) {
      if (isRoot) variables.set(name, value)
      else if (selector.trim() !== 'text') root.querySelectorAll(selector).forEach((element) => element.setAttribute(name, value))
    }
  }
  for (const element of root.querySelectorAll('*')) {
    for (const { name, value } of [...element.attributes]) {
      if (/var\(|color-mix\(/.test(value) && !name.startsWith('data-')) element.setAttribute(name, resolveColor(value, variables))
    }
  }
}

function declarationsOf(css: string): [name: string, value: string][] {
  return css.split(';').flatMap((declaration) => {
    const colon = declaration.indexOf(':')
    return colon < 0 ? [] : [[declaration.slice(0, colon).trim(), declaration.slice(colon + 1).trim()]]
  })
}

function resolveColor(value: string, variables: ReadonlyMap<string, string>, depth = 0): string {
  if (depth > 8) return 'currentColor'
  const resolve = (inner: string) => resolveColor(inner, variables, depth + 1)
  const [, name, fallback] = /^var\((--[\w-]+)(?:,\s*([\s\S]+))?\)$/.exec(value) ?? []
  if (name) return resolve(variables.get(name) ?? fallback ?? 'currentColor')
  const [, first, share, second] = /^color-mix\(in srgb, (.+) (\d+)%, (.+?)(?: \d+%)?\)$/.exec(value) ?? []
  if (first && share && second) return mixColors(resolve(first), resolve(second), Number(share) / 100)
  return value
}

/** Arrow heads are found by id, and a page may hold several diagrams. */
function renameIds(root: Element, prefix: string): void {
  for (const element of root.querySelectorAll('[id]')) element.id = prefix + element.id
  for (const element of root.querySelectorAll('*')) {
    for (const { name, value } of [...element.attributes]) {
      if (value.startsWith('url(#')) element.setAttribute(name, value.replace('url(#', `url(#${prefix}`))
    }
  }
}
