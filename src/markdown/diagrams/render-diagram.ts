import { create } from 'zustand'
import type { ExpandedTheme } from '../../theme/theme-definition'
import type { RenderedDiagram } from '../decoration-context'
import type { drawDiagram, writeDiagram } from './diagram-drawer'

type DiagramDrawer = { drawDiagram: typeof drawDiagram; writeDiagram: typeof writeDiagram }

/** Whoever shows diagrams watches this: until the drawer is here, they are text. */
export const useDiagramDrawerStore = create<{ drawer: DiagramDrawer | null }>()(() => ({ drawer: null }))

let loading: Promise<void> | null = null

function loadDrawer(): void {
  loading ??= import('./diagram-drawer')
    .then((drawer) => useDiagramDrawerStore.setState({ drawer }))
    .catch((error: unknown) => {
      loading = null
      console.warn('Diagrams stay text, because what draws them did not load', error)
    })
}

/** What was drawn last, by theme, mode and source. */
const drawn = new Map<string, RenderedDiagram>()
const mostDrawn = 200

/** Nothing for a source that is no diagram, and as long as the drawer is on its way. */
export function renderDiagram(source: string, mode: 'svg' | 'ascii', theme: ExpandedTheme): RenderedDiagram {
  const { drawer } = useDiagramDrawerStore.getState()
  if (!drawer) {
    loadDrawer()
    return {}
  }
  const key = `${theme.metadata.id || 'theme'}:${mode}:${source}`
  const known = drawn.get(key)
  if (known) return known
  const diagram = draw(drawer, source, mode, theme)
  if (drawn.size >= mostDrawn) drawn.clear()
  drawn.set(key, diagram)
  return diagram
}

function draw(drawer: DiagramDrawer, source: string, mode: 'svg' | 'ascii', theme: ExpandedTheme): RenderedDiagram {
  try {
    return mode === 'ascii' ? { ascii: drawer.writeDiagram(source) } : { svg: drawer.drawDiagram(source, theme) }
  } catch {
    return {}
  }
}
