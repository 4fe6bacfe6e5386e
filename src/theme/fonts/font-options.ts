import { cleanFontName } from '../../contract/themes'
import type { Words } from '../../i18n/words'
import { operatingSystem } from '../../runtime/platform'

export type FontSource = {
  family: string
  weights: readonly number[]
} & ({ urls: Record<number, string> } | { packageName: string; filePrefix: string; moreLetters: readonly MoreLetters[] })

/** What some fonts have in files of their own. */
export type MoreLetters = 'latin-ext' | 'cyrillic'

/** These have one file each, or nothing beyond it. */
const letters: Record<string, readonly MoreLetters[]> = {
  'geist-sans': [],
  'commit-mono': [],
  iosevka: [],
  'atkinson-hyperlegible': ['latin-ext'],
}

function fontSource(id: string, family: string, weights: readonly number[]): FontSource {
  return { family, packageName: `@fontsource/${id}`, filePrefix: id, weights, moreLetters: letters[id] ?? ['latin-ext', 'cyrillic'] }
}

export type FontOption = {
  id: string
  label: Words
  description: string
  /** A value for the CSS property font-family. */
  stack: string
  /** Left out: the font is on the machine already. */
  source?: FontSource
}

/** The person types the font's name. */
export const customFontId = 'custom'

// ---- interface

const inter = fontSource('inter', 'Inter', [400, 500, 600])

/** On Linux the system's own font may be any, often one that is too wide: there Inter stands in for it. */
const systemSource = operatingSystem() === 'linux' ? inter : undefined

const systemStack =
  `${systemSource ? `"${systemSource.family}", ` : ''}system-ui, -apple-system, "Segoe UI", "Helvetica Neue", "Noto Sans", sans-serif, ` +
  '"Apple Color Emoji", "Segoe UI Emoji", "Noto Color Emoji"'

function uiFont(id: string, label: string, description: string, weights: readonly number[] = [400, 500, 600]): FontOption {
  return { id, label: { text: label }, description, stack: `"${label}", ${systemStack}`, source: fontSource(id, label, weights) }
}

export const uiFontOptions: readonly FontOption[] = [
  {
    id: 'system',
    label: 'settings.appearance.font.system',
    description: 'The font of your operating system.',
    stack: systemStack,
    source: systemSource,
  },
  uiFont('inter', 'Inter', 'Clear at small sizes, with even spacing.'),
  uiFont('geist-sans', 'Geist Sans', 'Geometric and compact.'),
  uiFont('ibm-plex-sans', 'IBM Plex Sans', 'Upright, with distinct letters.'),
  uiFont('source-sans-3', 'Source Sans 3', 'Narrow and light, for dense screens.'),
  uiFont('atkinson-hyperlegible', 'Atkinson Hyperlegible', 'Letters that are hard to confuse, for low vision.', [400, 700]),
]

// ---- code

function monoFont(id: string, label: string, description: string): FontOption & { source: FontSource } {
  const source = fontSource(id, label, [400, 500, 600])
  return { id, label: { text: label }, description, stack: `"${label}", "SFMono-Regular", "Menlo", monospace`, source }
}

const jetBrainsMono = monoFont('jetbrains-mono', 'JetBrains Mono', 'Developer-focused monospace with strong punctuation clarity.')

/** As for the interface. Its letters are as wide as those of the fonts that Linux has, so that no line moves when it comes. */
const systemMonoSource = operatingSystem() === 'linux' ? jetBrainsMono.source : undefined

export const monoFontOptions: readonly FontOption[] = [
  jetBrainsMono,
  monoFont('fira-code', 'Fira Code', 'Readable coding font with ligature support.'),
  monoFont('geist-mono', 'Geist Mono', 'Sharp monospace pair for Geist Sans.'),
  monoFont('commit-mono', 'Commit Mono', 'Code-oriented monospace with polished editor ergonomics.'),
  monoFont('source-code-pro', 'Source Code Pro', 'Adobe monospace designed for source code readability.'),
  monoFont('cascadia-code', 'Cascadia Code', 'Microsoft coding font popular in terminals and editors.'),
  monoFont('roboto-mono', 'Roboto Mono', 'Neutral monospace companion to Roboto.'),
  monoFont('iosevka', 'Iosevka', 'Compact monospace for dense code and terminal layouts.'),
  {
    id: 'system-mono',
    label: 'settings.appearance.font.systemMono',
    description: 'Native operating system monospace font.',
    stack: `${systemMonoSource ? `"${systemMonoSource.family}", ` : ''}ui-monospace, "SFMono-Regular", "Menlo", "Cascadia Mono", "Segoe UI Mono", monospace`,
    source: systemMonoSource,
  },
]

// ---- looking them up

function byId(options: readonly FontOption[]): ReadonlyMap<string, FontOption> {
  return new Map(options.map((option) => [option.id, option]))
}

export const uiFontOptionsById = byId(uiFontOptions)
export const monoFontOptionsById = byId(monoFontOptions)

/** The typed name in front of the fallback fonts; the fallback alone when nothing usable was typed. */
export function buildFontFamilyValue(name: string, fallback: string): string {
  const clean = cleanFontName(name)
  return clean ? `"${clean}", ${fallback}` : fallback
}

/** The fonts to draw the interface with, for the chosen id and the name typed for "custom". */
export function uiFontStack(id: string, customName: string): string {
  if (id === customFontId) return buildFontFamilyValue(customName, systemStack)
  return uiFontOptionsById.get(id)?.stack ?? systemStack
}

export function monoFontStack(id: string, customName: string): string {
  const systemMono = monoFontOptionsById.get('system-mono')?.stack ?? 'monospace'
  if (id === customFontId) return buildFontFamilyValue(customName, systemMono)
  return monoFontOptionsById.get(id)?.stack ?? systemMono
}
