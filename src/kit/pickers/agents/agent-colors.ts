/*
 * Gives each agent name a colour that stays the same for a given theme and list of agents. The
 * resolver answers for the default agent at once and puts off the costly work until another name
 * is asked for. That work narrows the theme's syntax colours to readable ones, spreads them apart,
 * deals them out to the sorted agents and finally lets colours set on the agents themselves win.
 * Names outside the list get a colour by hash, so they too stay stable.
 */
import type { AgentRecord } from '../../../runtime/opencode/records'
import { colorDistance, compositeOver, contrastRatio, parseColor } from '../../../theme/colors'
import type { ExpandedTheme } from '../../../theme/theme-definition'

// Agents are told apart by colours of the theme's code, picked so that they differ from each other and from the default agent's.

export type AgentColor = { color: string }
type Agent = Pick<AgentRecord, 'name' | 'mode' | 'color'>

/**
 * The order counts: of two equally distant colours the earlier one is taken, and the first entry
 * is the fallback when none is distant enough.
 */
const paletteKeys = ['function', 'keyword', 'number', 'type', 'string', 'variable', 'operator', 'comment'] as const
const defaultAgent = 'build'
const defaultColor: AgentColor = { color: 'var(--status-success)' }
/**
 * A contrast ratio of 1 means no difference at all, so this only drops colours that nearly vanish
 * into a background.
 */
const leastContrast = 1.5
const leastDistance = 0.06
const leastDistanceFromGrey = 0.035

export function createAgentColorResolver(theme: ExpandedTheme, agents: readonly Agent[]): (name?: string | null) => AgentColor {
  let resolve: ReturnType<typeof assignColors> | undefined
  // With a colour of its own the default agent has to go through the full assignment, as only that
  // reads the agents' colours.
  const hasOwnColor = agents.some(({ name, color }) => name === defaultAgent && color)
  // Comparing the colours takes long, and most windows begin with the default agent alone.
  return (name) => (!name || (name === defaultAgent && !hasOwnColor) ? defaultColor : (resolve ??= assignColors(theme, agents))(name))
}

function assignColors(theme: ExpandedTheme, agents: readonly Agent[]): (name: string) => AgentColor {
  // A colour has to work on all three surfaces, so both the readability test and the distance go
  // by the worst of them.
  const { background, muted, elevated } = theme.colors.surface
  const backgrounds = [background, muted, elevated]
  // Where no distance can be computed, equal strings count as 0 and different ones as 1, well
  // above the least distance, so such colours still pass as distinct.
  const distance = (one: string, other: string) =>
    Math.min(...backgrounds.map((area) => colorDistance(one, other, area, background) ?? (one === other ? 0 : 1)))

  const palette = paletteKeys.map((key) => ({ value: theme.colors.syntax.base[key], color: `var(--syntax-${key})` }))
  const readable = palette.filter(({ value }) => backgrounds.every((area) => isReadable(value, area, background)))
  const chosen = spread(readable.length > 0 ? readable : palette, theme.colors.status.success, distance)

  const colors = new Map<string, AgentColor>([[defaultAgent, defaultColor]])
  let free: typeof chosen = []
  // Sorted, so that the order in which agents were loaded doesn't change their colours.
  for (const { name } of agents.toSorted(compareAgents)) {
    if (colors.has(name)) continue
    // Colours repeat only when all have been dealt out: with 3 chosen, the fourth agent starts on
    // the full set again.
    if (free.length === 0) free = chosen
    // Greyish colours wait until no colourful one is free.
    const colorful = free.filter(({ value }) => distance(value, '#808080') >= leastDistanceFromGrey)
    const entry = pick(colorful.length > 0 ? colorful : free, name)
    free = free.filter((other) => other !== entry)
    colors.set(name, { color: entry.color })
  }
  // Runs last to replace dealt colours, the default agent's included. A colour that can't be
  // parsed is passed over and the dealt one stays.
  for (const { name, color } of agents) if (color && parseColor(color)) colors.set(name, { color })

  return (name) => colors.get(name) ?? { color: pick(chosen, name).color }
}

function isReadable(color: string, area: string, base: string): boolean {
  const [front, back, ground] = [color, area, base].map(parseColor)
  // What can't be parsed can't be judged, and is kept rather than dropped.
  if (!front || !back || !ground) return true
  const backdrop = compositeOver(back, ground)
  return contrastRatio(compositeOver(front, backdrop), backdrop) >= leastContrast
}

/** Takes the entry that is furthest from all that are taken, for as long as one is far enough. */
function spread<Entry extends { value: string }>(
  entries: readonly Entry[],
  first: string,
  distance: (one: string, other: string) => number,
) {
  const chosen: Entry[] = []
  let pool = entries
  while (pool.length > 0) {
    const taken = [first, ...chosen.map(({ value }) => value)]
    // Each candidate counts by its nearest taken colour. With 0.02, 0.3 and 0.1 the second is
    // taken; once the best is below 0.06 the rest are too alike.
    const distances = pool.map(({ value }) => Math.min(...taken.map((other) => distance(value, other))))
    const best = Math.max(...distances)
    if (best < leastDistance) break
    chosen.push(pool[distances.indexOf(best)]!)
    pool = pool.filter((entry) => entry !== chosen.at(-1))
  }
  // Keeps one entry even if all are too close to the first colour, because `pick` needs a list
  // that isn't empty.
  return chosen.length > 0 ? chosen : entries.slice(0, 1)
}

/** The agents that the user talks to choose first. */
function compareAgents(one: Agent, other: Agent): number {
  return (
    Number(one.mode === 'subagent') - Number(other.mode === 'subagent') || Number(one.name > other.name) - Number(one.name < other.name)
  )
}

function pick<Entry>(entries: readonly Entry[], name: string): Entry {
  let hash = 0
  // The unsigned shift keeps the hash from going negative, which would give an invalid index. For
  // 'ab': 97, then 97 * 31 + 98 = 3105; among 4 entries that is index 1.
  for (let index = 0; index < name.length; index++) hash = (Math.imul(hash, 31) + name.charCodeAt(index)) >>> 0
  return entries[hash % entries.length]!
}
