/*
 * Lets a drawn diagram be zoomed and dragged by rewriting the viewBox of its svg. The buttons'
 * methods and the pointer listeners all end in setBox, which holds the current box in a closure
 * and writes it to the element; the arithmetic is left to diagram-box. The content box is read
 * once, before the first write, and every fit and limit is measured against it. Whoever creates a
 * controller has to call cleanup, which stops the listeners and gives the svg its first attributes
 * back.
 */
import {
  type DiagramBox,
  fitBoxToViewport,
  formatViewBox,
  panDiagramBox,
  parseSvgViewBox,
  type Point,
  type Size,
  zoomDiagramBox,
} from './diagram-box'

export type DiagramViewportController = {
  /** The element that receives the pointer. */
  viewport: HTMLElement
  zoomIn(): void
  zoomOut(): void
  fit(): void
  fitToViewport(size: Size): void
  /** Writes the box again after the drawing was given the attributes it had at first. */
  keepBox(): void
  cleanup(): void
}

/**
 * Zooming out uses 1 / 1.25 = 0.8, so one step out undoes one step in as long as neither limit is
 * reached.
 */
const buttonStep = 1.25
/**
 * Raised to the negative deltaY: a wheel step of -100 enlarges by about 1.16, and one of 100
 * shrinks by the same ratio.
 */
const wheelBase = 1.0015
const minScale = 0.5
const maxScale = 12
/** A pointer that moved further has dragged and not clicked. */
const dragDistance = 3
/**
 * In milliseconds.
 */
const clickSuppression = 400

export function findDiagramSvg(block: Element): SVGSVGElement | null {
  return block.querySelector<SVGSVGElement>('[data-markdown="mermaid"] svg')
}

/**
 * Measured on the screen, in the same units as clientX and clientY, so pointer positions and sizes
 * can be divided by each other.
 */
export function sizeOf(element: Element): Size {
  const { width, height } = element.getBoundingClientRect()
  return { width, height }
}

/** Null for a diagram that isn't drawn, or doesn't say how large it is. */
export function createDiagramViewportController(block: HTMLElement): DiagramViewportController | null {
  const viewport =
    block.querySelector<HTMLElement>('[data-markdown="mermaid-viewport"]') ?? block.querySelector<HTMLElement>('[data-markdown="mermaid"]')
  const svg = findDiagramSvg(block)
  // Has to be read before setBox runs: afterwards the viewBox tells which section shows, and width
  // and height are gone.
  const content = svg && readContentBox(svg)
  return viewport && content ? controlDrawing({ block, viewport, svg, content }) : null
}

type Drawing = { block: HTMLElement; viewport: HTMLElement; svg: SVGSVGElement; content: DiagramBox }

function controlDrawing({ block, viewport, svg, content }: Drawing): DiagramViewportController {
  // Taken before the first setBox overwrites them, for giveBackAttributes.
  const drawnAttributes = ['viewBox', 'width', 'height'].map((name) => [name, svg.getAttribute(name)] as const)
  let box = content

  function setBox(next: DiagramBox): void {
    box = next
    svg.setAttribute('viewBox', formatViewBox(box))
    // Without them it fills its place, which diagram-viewport.css makes as large as the diagram wants to be.
    svg.removeAttribute('width')
    svg.removeAttribute('height')
    viewport.style.setProperty('--mv-diagram-width', String(content.width))
    viewport.style.setProperty('--mv-diagram-height', String(content.height))
    viewport.toggleAttribute('data-sized', true)
  }

  /** For whoever takes over the drawing later. One that was replaced meanwhile is none of our business. */
  function giveBackAttributes(): void {
    // A viewBox other than the one last written here means that somebody else has changed the
    // drawing, and their attributes stay.
    if (svg.getAttribute('viewBox') !== formatViewBox(box)) return
    for (const [name, value] of drawnAttributes) {
      if (value !== null) svg.setAttribute(name, value)
    }
  }

  function fitToViewport(size: Size): void {
    setBox(fitBoxToViewport(content, size))
    block.removeAttribute('data-mermaid-zoomed')
  }

  /** `point` is where on the screen. */
  function zoomAt(point: Point, zoomFactor: number): void {
    const { left, top, width, height } = viewport.getBoundingClientRect()
    const size = { width, height }
    const pointer = { x: point.x - left, y: point.y - top }
    // The limits refer to the fitted diagram, not to the current box, so repeated steps can't
    // creep past them.
    setBox(zoomDiagramBox({ currentBox: box, contentBox: content, viewport: size, pointer, zoomFactor, minScale, maxScale }))
    // A finger moves the page over a diagram that shows whole, and the diagram once it is larger than its place.
    block.toggleAttribute('data-mermaid-zoomed', box.width < fitBoxToViewport(content, size).width * 0.999)
  }

  // The buttons have no pointer, so the middle of the viewport is what stays in place.
  function zoomAtCentre(zoomFactor: number): void {
    const { left, top, width, height } = viewport.getBoundingClientRect()
    zoomAt({ x: left + width / 2, y: top + height / 2 }, zoomFactor)
  }

  // Gives the place its final size before anybody measures it.
  setBox(content)

  const stopListening = listenToPointers(block, viewport, {
    zoomAt,
    // The viewport is measured at each move, since its size may change while a controller lives.
    pan: (delta) => setBox(panDiagramBox({ currentBox: box, viewport: sizeOf(viewport), delta })),
  })

  return {
    viewport,
    zoomIn: () => zoomAtCentre(buttonStep),
    zoomOut: () => zoomAtCentre(1 / buttonStep),
    fit: () => fitToViewport(sizeOf(viewport)),
    fitToViewport,
    // Writes the remembered box, so zoom and position survive when the svg's attributes are reset
    // from outside.
    keepBox: () => setBox(box),
    cleanup() {
      // Listening stops first, so that no late move can write a box over the attributes that are
      // given back.
      stopListening()
      giveBackAttributes()
      block.removeAttribute('data-mermaid-zoomed')
    },
  }
}

function readContentBox(svg: SVGSVGElement): DiagramBox | null {
  return parseSvgViewBox({
    viewBox: svg.getAttribute('viewBox'),
    width: svg.getAttribute('width'),
    height: svg.getAttribute('height'),
  })
}

// ---- wheel, mouse and fingers

type Moves = { zoomAt(point: Point, factor: number): void; pan(delta: Point): void }

type Drag = { pointerId: number; start: Point; last: Point }

/** `data-mermaid-panning` and `data-mermaid-suppress-click` tell others what is going on with the block. */
function listenToPointers(block: HTMLElement, viewport: HTMLElement, { zoomAt, pan }: Moves): () => void {
  // Pointers that are down, in the order they were pressed, with their last known place. One makes
  // a drag, two make a pinch; drag and pinchDistance aren't both set.
  const pointers = new Map<number, Point>()
  let drag: Drag | null = null
  let pinchDistance: number | null = null
  let suppression = 0

  function handleWheel(event: WheelEvent): void {
    // Without a modifier the wheel keeps scrolling the page. Browsers report a pinch on a trackpad
    // as a wheel with ctrlKey, so that arrives here too.
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    event.stopPropagation()
    zoomAt(pointOf(event), wheelBase ** -event.deltaY)
  }

  function handlePointerDown(event: PointerEvent): void {
    // Links and buttons inside the drawing keep their own clicks; capturing the pointer would take
    // these away.
    if (event.button !== 0 || (event.target instanceof Element && event.target.closest('button, a, [role="button"]'))) return
    // A primary pointer starts a new gesture, so leftovers of one whose end was missed are
    // forgotten.
    if (event.isPrimary) {
      pointers.clear()
      pinchDistance = null
    }
    const point = pointOf(event)
    pointers.set(event.pointerId, point)
    if (pointers.size > 1) {
      drag = null
      pinchDistance = distanceOfFirstTwo(pointers)
      // Two fingers are no click, however little they move.
      block.setAttribute('data-mermaid-suppress-click', 'true')
    } else {
      drag = { pointerId: event.pointerId, start: point, last: point }
      window.clearTimeout(suppression)
      block.removeAttribute('data-mermaid-suppress-click')
      block.setAttribute('data-mermaid-panning', 'true')
    }
    // From here on the moves reach the viewport even when the pointer has left it.
    viewport.setPointerCapture(event.pointerId)
    event.preventDefault()
  }

  function handlePointerMove(event: PointerEvent): void {
    if (pinchDistance !== null && pointers.has(event.pointerId)) movePinch(event)
    else if (drag?.pointerId === event.pointerId) moveDrag(event, drag)
    else return
    event.preventDefault()
  }

  function movePinch(event: PointerEvent): void {
    pointers.set(event.pointerId, pointOf(event))
    const [first, second] = pointers.values()
    // A third finger pauses the pinch; places are still recorded.
    if (pointers.size !== 2 || !first || !second) return
    const distance = distanceOfFirstTwo(pointers)
    // The factor is the change since the last event: from 100 to 110 pixels apart gives 1.1,
    // around the point midway between the fingers. If they were at distance zero before, the
    // result isn't finite and zoomDiagramBox keeps the box.
    zoomAt({ x: (first.x + second.x) / 2, y: (first.y + second.y) / 2 }, distance / (pinchDistance ?? distance))
    pinchDistance = distance
  }

  function moveDrag(event: PointerEvent, { pointerId, start, last }: Drag): void {
    const point = pointOf(event)
    // The step since the last event and not since the start, because the box has already moved by
    // the earlier steps.
    pan({ x: point.x - last.x, y: point.y - last.y })
    drag = { pointerId, start, last: point }
    // Measured from the start, so a slow drag in tiny steps counts as well.
    if (distanceBetween(start, point) > dragDistance) block.setAttribute('data-mermaid-suppress-click', 'true')
  }

  function handlePointerEnd(event: PointerEvent): void {
    // Ends of pointers that were not taken up at pointerdown are ignored.
    if (!pointers.delete(event.pointerId)) return
    if (viewport.hasPointerCapture(event.pointerId)) viewport.releasePointerCapture(event.pointerId)
    // A finger that remains after a pinch doesn't go on as a drag; it has to be pressed again.
    drag = null
    pinchDistance = pointers.size > 1 ? distanceOfFirstTwo(pointers) : null
    if (pointers.size > 0) return
    block.removeAttribute('data-mermaid-panning')
    if (!block.hasAttribute('data-mermaid-suppress-click')) return
    window.clearTimeout(suppression)
    // The click comes after pointerup, so the mark has to outlast the gesture for a while. A new
    // press clears the timer, or it could remove the mark of the next gesture.
    suppression = window.setTimeout(() => block.removeAttribute('data-mermaid-suppress-click'), clickSuppression)
  }

  const listening = new AbortController()
  const { signal } = listening
  // Not passive, because handleWheel calls preventDefault to keep the browser from zooming the
  // page.
  viewport.addEventListener('wheel', handleWheel, { passive: false, signal })
  viewport.addEventListener('pointerdown', handlePointerDown, { signal })
  viewport.addEventListener('pointermove', handlePointerMove, { signal })
  viewport.addEventListener('pointerup', handlePointerEnd, { signal })
  viewport.addEventListener('pointercancel', handlePointerEnd, { signal })
  return () => {
    listening.abort()
    // A pending timer would otherwise take the mark off a block that a new controller may already
    // be using.
    window.clearTimeout(suppression)
    pointers.clear()
    block.removeAttribute('data-mermaid-panning')
    block.removeAttribute('data-mermaid-suppress-click')
  }
}

function pointOf({ clientX, clientY }: MouseEvent): Point {
  return { x: clientX, y: clientY }
}

function distanceBetween(first: Point, second: Point): number {
  return Math.hypot(first.x - second.x, first.y - second.y)
}

function distanceOfFirstTwo(pointers: ReadonlyMap<number, Point>): number {
  // A Map yields its entries in the order they were added, so these are the two pressed first.
  const [first, second] = pointers.values()
  return first && second ? distanceBetween(first, second) : 0
}
