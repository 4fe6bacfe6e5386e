/**
 * Holds the look of the highlight styles and flattens overlapping ranges into one row of segments
 * with class names. A range names a style and may bring a class or priority of its own. The merge
 * cuts the text at the boundaries of the ranges, sweeps over the cuts from left to right with a
 * list of the ranges in force, and joins equal neighbours. Additive styles do not compete: their
 * class is put beside the winner's, so a bold word in a quote has both.
 */
const styles = {
  blockquote: { className: 'mv-prompt-quote', priority: 10 },
  heading: { className: 'mv-prompt-heading', isAdditive: true },
  attention: { className: 'mv-prompt-attention', priority: 20 },
  strong: { className: 'mv-prompt-strong', isAdditive: true },
  emphasis: { className: 'mv-prompt-emphasis', isAdditive: true },
  link: { className: 'mv-prompt-link', priority: 30 },
  address: { className: 'mv-prompt-link mv-prompt-address', priority: 30 },
  linkUrl: { className: 'mv-prompt-url', priority: 30 },
  marker: { className: 'mv-prompt-marker', priority: 40 },
  listMarker: { className: 'mv-prompt-marker', priority: 40 },
  mentionCommand: { className: 'mv-prompt-mention', priority: 50 },
  mentionSnippet: { className: 'mv-prompt-mention', priority: 50 },
  mentionAgent: { className: 'mv-prompt-mention', priority: 50 },
  mentionFile: { className: 'mv-prompt-mention', priority: 50 },
  code: { className: 'mv-prompt-code', priority: 60 },
  codeFence: { className: 'mv-prompt-fence', priority: 70 },
}

export type HighlightStyle = keyof typeof styles
type StyleLook = { className: string; priority?: number; isAdditive?: boolean }

/** `end` is exclusive. A class or priority of its own replaces that of the style. */
export type HighlightRange = { start: number; end: number; style: HighlightStyle; className?: string; priority?: number }
/** Plain text has an empty class. */
export type HighlightSegment = { start: number; end: number; className: string }

/** Turns ranges that overlap into segments that cover the text. The highest priority wins, then the range listed first. */
export function mergeHighlightRanges(text: string, ranges: readonly HighlightRange[]): HighlightSegment[] {
  if (!text || ranges.length === 0) return []
  // Boundaries at or beyond the ends of the text are dropped, and 0 and the length put in, so a
  // range from 4 to 9 in a text of six characters is clipped at 6.
  const inside = ranges.flatMap(({ start, end }) => [start, end]).filter((point) => point > 0 && point < text.length)
  const cuts = [...new Set([0, text.length, ...inside])].sort((one, other) => one - other)
  // The index is taken before sorting, since ties of priority go by the caller's order.
  const waiting = ranges
    .map(({ start, end, style, className, priority }, index) => {
      const look: StyleLook = styles[style]
      const { isAdditive } = look
      return { start, end, index, isAdditive, className: className ?? look.className, priority: priority ?? look.priority ?? 0 }
    })
    .filter(({ start, end }) => end > start)
    .sort((one, other) => one.start - other.start)

  const segments: HighlightSegment[] = []
  let active: typeof waiting = []
  let next = 0
  for (let cut = 1; cut < cuts.length; cut += 1) {
    const [start, end] = [cuts[cut - 1]!, cuts[cut]!]
    while (next < waiting.length && waiting[next]!.start <= start) active.push(waiting[next++]!)
    // The ends are cuts as well, so a range that reaches past the start of this stretch covers all
    // of it.
    active = active.filter((range) => range.end > start)
    let winner: (typeof waiting)[number] | undefined
    const extras = new Set<string>()
    for (const range of active) {
      if (range.isAdditive) extras.add(range.className)
      else if (!winner || (range.priority - winner.priority || winner.index - range.index) > 0) winner = range
    }
    const className = [winner?.className ?? '', ...extras].join(' ').trim()
    // Neighbours with the same class become one segment, as where the boundary between them
    // belongs to a range that lost.
    const last = segments.at(-1)
    if (last?.className === className) last.end = end
    else segments.push({ start, end, className })
  }
  return segments
}
