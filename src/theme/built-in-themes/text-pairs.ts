/*
 * Lists which text colours meet which areas in a theme, and measures the contrast of each pair.
 * Half-transparent areas are first flattened onto the surfaces below them, then every text is
 * combined with every area of its group. The theme has to be expanded already, because hover,
 * status and code backgrounds are read from it without a fallback.
 */
import { compositeOver, contrastRatio, mixColors, parseColor, withAlpha } from '../colors'
import { deriveFaintForeground, deriveReadableColors } from '../readable-colors'
import type { ExpandedTheme } from '../theme-definition'

// For tests: what has to be readable in every theme.

type Pair = { what: string; text: string; on: string }

/** `top` as it is seen when painted over `below`. */
function over(top: string, below: string): string {
  // For example, `#ebe6df0f` over `#171515` gives about `#232121`: 15 of 255 parts of the upper
  // colour.
  return mixColors(top, below, 1, below)
}

/** Every text of the interface with everything it can stand on. */
export function textPairs(theme: ExpandedTheme): Pair[] {
  const { surface, interactive, primary, status, syntax, pr, chat, markdown, tools } = theme.colors
  const readable = deriveReadableColors(theme)
  const surfaces = [surface.background, surface.muted, surface.subtle, surface.elevated]
  // Four surfaces, each at rest, hovered and pressed, make twelve areas.
  const rows = surfaces.flatMap((below) => [below, over(interactive.hover, below), over(interactive.active, below)])
  const chosenRows = surfaces.map((below) => over(interactive.selection, below))
  const codeAreas = [
    syntax.base.background,
    surface.muted,
    over(syntax.highlights.diffAddedBackground, syntax.base.background),
    over(syntax.highlights.diffRemovedBackground, syntax.base.background),
  ]
  // The code background is an area and not a text; left in, it would be measured against itself
  // and fail.
  const { background: _, ...syntaxBase } = syntax.base
  const link = markdown?.link ?? primary.base
  const messageArea = chat?.userMessageBackground ?? surface.elevated
  // Optional colours that a theme leaves out make no pairs. The names matter: the test excuses
  // dimmer texts by how `what` begins, such as 'text muted' or 'code', so renaming a group changes
  // what is excused.
  const pairs = (what: string, texts: Record<string, string | undefined>, areas: string[]): Pair[] =>
    Object.entries(texts).flatMap(([name, text]) => (text ? areas.map((on) => ({ what: `${what} ${name}`, text, on })) : []))

  // Status texts are checked both plain on the page and on their own tint over each surface.
  // `slice(0, 2)` at the end stands for `background` and `muted`, and so depends on the order in
  // `surfaces`.
  return [
    ...pairs('text', { foreground: surface.foreground, muted: surface.mutedForeground, link }, rows),
    ...pairs('text', { faint: deriveFaintForeground(theme) }, surfaces),
    ...pairs('text', { elevated: surface.elevatedForeground }, [surface.elevated]),
    // On a chosen row the greys are made from its own text colour (styles.css).
    ...pairs('chosen', { foreground: readable.selectionForeground, muted: withAlpha(readable.selectionForeground, 0.76) }, chosenRows),
    ...pairs('tinted', readable.tinted, [...surfaces, ...surfaces.map((below) => over(interactive.hover, below))]),
    ...pairs('changes', { added: syntax.highlights.diffAdded, removed: syntax.highlights.diffRemoved }, rows),
    ...pairs('pull request', pr, surfaces),
    ...pairs('on accent', { foreground: primary.foreground }, [primary.base, primary.hover, primary.active]),
    ...(['error', 'warning', 'success', 'info'] as const).flatMap((name) => [
      ...pairs(name, { foreground: status[`${name}Foreground`] }, [status[name]]),
      ...pairs(name, { text: readable.status[name] }, [surface.background, over(status[`${name}Background`], surface.background)]),
      ...pairs(
        name,
        { tinted: readable.tinted[name] },
        surfaces.map((below) => over(status[`${name}Background`], below)),
      ),
    ]),
    ...pairs('code', { ...syntaxBase, ...syntax.tokens, lineNumber: syntax.highlights.lineNumber }, codeAreas),
    ...pairs('message', { foreground: surface.foreground, muted: surface.mutedForeground, link }, [messageArea]),
    ...pairs('markdown', { quote: markdown?.blockquote, bold: markdown?.bold, italic: markdown?.italic }, [surface.background]),
    ...pairs('markdown', { code: markdown?.inlineCode ?? syntax.base.string }, [markdown?.inlineCodeBackground ?? surface.background]),
    ...pairs('tools', { title: tools?.title, description: tools?.description, line: tools?.edit?.lineNumber }, surfaces.slice(0, 2)),
  ]
}

export function contrastOf({ text, on }: Pair): number {
  const [color, area] = [parseColor(text), parseColor(on)]
  // A text with opacity is flattened onto its area first, as the muted text of chosen rows needs.
  // A colour that cannot be parsed counts as 0, below every threshold, so the test reports it
  // instead of passing over it.
  return color && area ? contrastRatio(compositeOver(color, area), area) : 0
}
