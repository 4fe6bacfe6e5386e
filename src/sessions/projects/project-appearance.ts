import type { IconName } from '../../ui/icons/icon-sprite'

// How projects look in lists: a colour and a symbol that the user chose.

// ---- colours

/** The colours on offer, with the names under which earlier records hold them. */
const colors = {
  red: '#e5484d',
  orange: '#e0703a',
  yellow: '#c99a1c',
  green: '#3f9b54',
  teal: '#1f9e96',
  blue: '#3b82d0',
  indigo: '#5b6fd8',
  purple: '#8e5bd0',
  pink: '#c2509b',
  gray: '#7a7f87',
}

const projectColorSwatches: readonly string[] = Object.values(colors)
export const projectColorOptions = Object.entries(colors).map(([key, color]) => ({ key: key as keyof typeof colors, color }))

export function isHexColor(text: string): boolean {
  return /^#[0-9a-f]{6}$/i.test(text)
}

/** The CSS colour of a project's stored colour; null when it has none that can be read. */
export function resolveProjectColor(color: string | null | undefined): string | null {
  if (!color) return null
  if (isHexColor(color)) return color
  return Object.hasOwn(colors, color) ? colors[color as keyof typeof colors] : null
}

/** What is painted behind an icon of this colour: the colour at 16 %. */
export function iconBackgroundForColor(color: string | null | undefined): string | null {
  const resolved = resolveProjectColor(color)
  return resolved && `${resolved}29`
}

/** The first colour that the fewest projects have. */
export function nextProjectColor(projects: readonly { color?: string | null }[]): string {
  const uses = projectColorSwatches.map((swatch) => {
    return projects.filter(({ color }) => resolveProjectColor(color)?.toLowerCase() === swatch).length
  })
  return projectColorSwatches[uses.indexOf(Math.min(...uses))]!
}

// ---- symbols

/** By the key that project records hold. */
export const projectIconNames: Readonly<Record<string, IconName>> = {
  code: 'code',
  terminal: 'terminal',
  server: 'server',
  database: 'database-2',
  global: 'global',
  smartphone: 'smartphone',
  rocket: 'send-plane',
  flask: 'flask',
  book: 'book',
  brush: 'palette',
  shield: 'shield',
  star: 'star',
}

/** The symbols on offer, in this order. */
export const projectSymbolOptions = Object.entries(projectIconNames).map(([key, icon]) => ({ key, icon }))
