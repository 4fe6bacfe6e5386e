import { createDiagramViewportController, type DiagramViewportController, findDiagramSvg } from './diagram-controller'
import { fitDiagrams, trackDiagramSize, untrackDiagramSize } from './diagram-resizing'
import './diagram-viewport.css'

// Gives every diagram of a rendered text its zoom, and a new one when another diagram is drawn in its place.

export type DiagramViewportManager = { refresh(): void; cleanup(): void }

type Controlled = { controller: DiagramViewportController; signature: string; svg: Element | null }
type Manager = { container: Element; controlled: Map<HTMLElement, Controlled> }

const blockSelector = '[data-markdown="mermaid-block"]'

const controllers = new WeakMap<Element, DiagramViewportController>()
/** The managers whose diagrams get their controllers in the next pass. */
const waiting = new Set<Manager>()
let frame = 0

export function hasDiagramBlock(container: Element): boolean {
  return container.querySelector(blockSelector) !== null
}

/** Null where nothing is drawn. */
export function getDiagramViewportController(block: Element): DiagramViewportController | null {
  // A button may be pressed before the pass that is due.
  if (!controllers.has(block) && [...waiting].some(({ container }) => container.contains(block))) controlWaiting()
  return controllers.get(block) ?? null
}

export function createDiagramViewportManager(container: Element): DiagramViewportManager {
  const manager: Manager = { container, controlled: new Map() }
  let isDisposed = false

  function refresh(): void {
    if (isDisposed) return
    forgetStale(manager)
    waiting.add(manager)
    controlSoon()
  }

  refresh()
  return {
    refresh,
    cleanup() {
      isDisposed = true
      waiting.delete(manager)
      for (const block of manager.controlled.keys()) forget(manager, block)
    },
  }
}

/** The second frame: by then the browser has laid out what was just written. */
function controlSoon(): void {
  frame ||= requestAnimationFrame(() => {
    frame = requestAnimationFrame(controlWaiting)
  })
}

function controlWaiting(): void {
  cancelAnimationFrame(frame)
  frame = 0
  const managers = [...waiting]
  waiting.clear()
  const created = managers.flatMap(controlNewBlocks)
  fitDiagrams(created)
  created.forEach(trackDiagramSize)
}

function controlNewBlocks(manager: Manager): DiagramViewportController[] {
  forgetStale(manager)
  return [...manager.container.querySelectorAll<HTMLElement>(blockSelector)].flatMap((block) => {
    const svg = findDiagramSvg(block)
    if (!svg || manager.controlled.has(block)) return []
    const controller = createDiagramViewportController(block)
    if (!controller) return []
    manager.controlled.set(block, { controller, signature: signatureOf(block), svg })
    controllers.set(block, controller)
    return [controller]
  })
}

function forgetStale(manager: Manager): void {
  for (const [block, { controller, signature, svg }] of manager.controlled) {
    const isSame = manager.container.contains(block) && findDiagramSvg(block) === svg && signatureOf(block) === signature
    if (isSame) controller.keepBox()
    else forget(manager, block)
  }
}

function forget(manager: Manager, block: HTMLElement): void {
  const controller = manager.controlled.get(block)?.controller
  if (!controller) return
  untrackDiagramSize(controller)
  controller.cleanup()
  manager.controlled.delete(block)
  controllers.delete(block)
}

/** Differs when another diagram is drawn in the block. */
function signatureOf(block: Element): string {
  const markup = block.querySelector('[data-markdown="mermaid"]')?.getAttribute('data-md-original-svg') ?? ''
  return `${block.getAttribute('data-mermaid-render') ?? 'unknown'}:${hashText(markup)}`
}

/** FNV-1a over the text's code units. */
function hashText(text: string): string {
  let hash = 2_166_136_261
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619)
  return (hash >>> 0).toString(36)
}
