import { expect, test } from 'vitest'
import { compositeOver, contrastRatio, mixColors, parseColor, withAlpha } from '../colors'
import { deriveFaintForeground, deriveReadableColors } from '../readable-colors'
import type { ExpandedTheme } from '../theme-definition'
import { builtInThemes, getDefaultTheme } from './built-in-themes'

type Pair = { what: string; text: string; on: string }

/** `top` as it is seen when painted over `below`. */
function over(top: string, below: string): string {
  return mixColors(top, below, 1, below)
}

/** Every text of the interface with everything it can stand on. */
function textPairs(theme: ExpandedTheme): Pair[] {
  const { surface, interactive, primary, status, syntax, pr, chat, markdown, tools } = theme.colors
  const readable = deriveReadableColors(theme)
  const surfaces = [surface.background, surface.muted, surface.subtle, surface.elevated]
  const rows = surfaces.flatMap((below) => [below, over(interactive.hover, below), over(interactive.active, below)])
  const chosenRows = surfaces.map((below) => over(interactive.selection, below))
  const codeAreas = [
    syntax.base.background,
    surface.muted,
    over(syntax.highlights.diffAddedBackground, syntax.base.background),
    over(syntax.highlights.diffRemovedBackground, syntax.base.background),
  ]
  const { background: _, ...syntaxBase } = syntax.base
  const link = markdown?.link ?? primary.base
  const messageArea = chat?.userMessageBackground ?? surface.elevated
  const pairs = (what: string, texts: Record<string, string | undefined>, areas: string[]): Pair[] =>
    Object.entries(texts).flatMap(([name, text]) => (text ? areas.map((on) => ({ what: `${what} ${name}`, text, on })) : []))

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
      ...pairs(name, { tinted: readable.tinted[name] }, surfaces.map((below) => over(status[`${name}Background`], below))),
    ]),
    ...pairs('code', { ...syntaxBase, ...syntax.tokens, lineNumber: syntax.highlights.lineNumber }, codeAreas),
    ...pairs('message', { foreground: surface.foreground, muted: surface.mutedForeground, link }, [messageArea]),
    ...pairs('markdown', { quote: markdown?.blockquote, bold: markdown?.bold, italic: markdown?.italic }, [surface.background]),
    ...pairs('markdown', { code: markdown?.inlineCode ?? syntax.base.string }, [markdown?.inlineCodeBackground ?? surface.background]),
    ...pairs('tools', { title: tools?.title, description: tools?.description, line: tools?.edit?.lineNumber }, surfaces.slice(0, 2)),
  ]
}

function contrastOf({ text, on }: Pair): number {
  const [color, area] = [parseColor(text), parseColor(on)]
  return color && area ? contrastRatio(compositeOver(color, area), area) : 0
}

const readableFrom = 4.5

/** The colours of this theme are given as they are, and some kinds of its text are dimmer. The rest must hold there, too. */
const dimmer: Record<string, RegExp> = {
  'slatewater-dark': /^(code|changes|pull request|markdown quote|text muted|text link)/,
}

test.each(builtInThemes.map((theme) => [theme.metadata.name, theme] as const))('%s can be read everywhere', (_name, theme) => {
  const unreadable = textPairs(theme).filter((pair) => contrastOf(pair) < readableFrom && !dimmer[theme.metadata.id]?.test(pair.what))
  expect(unreadable.map((pair) => `${pair.what}: ${pair.text} on ${pair.on} is ${contrastOf(pair).toFixed(2)}`)).toEqual([])

  const { surface, interactive } = theme.colors
  for (const on of [surface.background, surface.muted, surface.elevated]) {
    expect(contrastOf({ what: 'keyboard focus', text: interactive.focus, on })).toBeGreaterThanOrEqual(3)
  }
})

test('offers as many light themes as dark ones, each with a name of its own', () => {
  const variants = builtInThemes.map(({ metadata }) => metadata.variant)
  expect(variants.filter((variant) => variant === 'light').length).toBe(variants.length / 2)
  expect(new Set(builtInThemes.flatMap(({ metadata }) => [metadata.id, metadata.name])).size).toBe(builtInThemes.length * 2)
  // The first script of every page paints these before it knows the theme.
  expect([getDefaultTheme('light'), getDefaultTheme('dark')].map((theme) => theme.colors.surface.background)).toEqual(['#fffdf4', '#171515'])
})
