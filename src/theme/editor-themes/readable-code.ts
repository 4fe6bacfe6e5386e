import { readableContrast, readableForeground } from '../colors'
import type { ExpandedTheme } from '../theme-definition'
import { colorsOn } from './color-search'

/** A little more than needed, so that rounded colours still reach it. */
const leastText = readableContrast + 0.1

/** How far a changed line may stand out from the code around it. */
const mostTint = 1.4

/** Code must be readable on plain and on changed lines. Answers whether some of it could hardly be read. */
export function repairSyntaxContrast({ colors: { syntax, surface } }: ExpandedTheme): boolean {
  const { base, highlights, tokens } = syntax
  const { contrast, mix, leastContrast, approach, fade } = colorsOn(base.background)
  for (const name of ['diffAddedBackground', 'diffRemovedBackground', 'diffModifiedBackground'] as const) {
    highlights[name] = fade(highlights[name], [base.background], [mostTint])
  }
  const tints = [highlights.diffAddedBackground, highlights.diffRemovedBackground].map((tint) => mix(tint, base.background, 1))
  const areas = [base.background, surface.muted, ...tints]
  const ink = readableForeground(base.background, base.background)
  let wasDim = false
  const mend = (color: string) => {
    wasDim ||= contrast(color, base.background) < readableContrast
    return approach(color, ink, (next) => leastContrast(next, areas) >= leastText)
  }
  for (const [name, color] of Object.entries(tokens)) tokens[name] = mend(color)
  for (const name of ['foreground', 'comment', 'keyword', 'string', 'number', 'function', 'variable', 'type', 'operator'] as const) {
    base[name] = mend(base[name])
  }
  highlights.lineNumber = mend(highlights.lineNumber)
  return wasDim
}

/** Whether the interface would have text in it that is hard to read. */
export function hasDimText({ colors: { surface, status, primary } }: ExpandedTheme): boolean {
  const { contrast } = colorsOn(surface.background)
  const { error, warning, success, info } = status
  const texts = [surface.foreground, surface.mutedForeground, primary.base, error, warning, success, info]
  return texts.some((text) => contrast(text, surface.background) < readableContrast)
}
