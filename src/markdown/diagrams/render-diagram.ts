import type { ExpandedTheme } from '../../theme/theme-definition'
import type { RenderedDiagram } from '../decoration-context'

/** A text with diagrams, which are text themselves until they are drawn. */
export type DiagramReader = { isWaitingFor(source: string): boolean; showDrawn(source: string): void }

type Wanted = { key: string; source: string; mode: 'svg' | 'ascii'; theme: ExpandedTheme }

/** What was drawn last, by theme, mode and source. What can't be drawn is kept, too, and not tried again. */
const drawn = new Map<string, RenderedDiagram>()
const mostDrawn = 200

const wanted = new Map<string, Wanted>()
const readers = new Set<DiagramReader>()
let isDrawing = false

/** Null while it is drawn: readers then hear of it. Nothing for a source that can't be drawn. */
export function renderDiagram(source: string, mode: 'svg' | 'ascii', theme: ExpandedTheme): RenderedDiagram | null {
  const key = `${theme.metadata.id || 'theme'}:${mode}:${source}`
  const known = drawn.get(key)
  if (known) return known
  wanted.set(key, { key, source, mode, theme })
  if (!isDrawing) void drawWanted()
  return null
}

/** Answers how to stop. */
export function readDiagrams(reader: DiagramReader): () => void {
  readers.add(reader)
  return () => readers.delete(reader)
}

async function drawWanted(): Promise<void> {
  isDrawing = true
  try {
    const { drawDiagram } = await import('./diagram-drawer')
    for (const [key, { source, mode, theme }] of wanted) {
      wanted.delete(key)
      // Of a diagram that somebody is writing most versions are gone by the time it is their turn.
      if (![...readers].some((reader) => reader.isWaitingFor(source))) continue
      // oxlint-disable-next-line no-await-in-loop -- one worker draws them all
      const diagram = await drawDiagram(source, mode, theme)
      if (drawn.size >= mostDrawn) drawn.clear()
      drawn.set(key, diagram)
      readers.forEach((reader) => reader.showDrawn(source))
    }
  } catch (error) {
    wanted.clear()
    console.warn('Diagrams stay text, because what draws them did not load', error)
  } finally {
    isDrawing = false
  }
}
