import { awaitedPicture, findPictureEnd, findPlaceMarks, shownPicture, type MarkedElement } from './place-marks'

export type ScrollElements = {
  /** What scrolls. */
  node: HTMLElement
  /** All that is in it: header, rows and footer. */
  content: HTMLElement
  rows: HTMLElement
  /** An empty element out of the flow, which decides how far the node can be scrolled when the content has shrunk. */
  strut: HTMLElement
}

/** `top` counts from the start of the content, so scrolling does not change it. */
type Mark = MarkedElement & { top: number }

/** A scroll that has sent no event for this long is over. */
const restTime = 150
/** In pixels. The sidebar of an editor may be no wider. */
const leastWidth = 160

/** Not while it is hidden, nor while panels that are about to make room for it leave a strip in which every word is a line. */
export function isLaidOut({ clientWidth, clientHeight }: Element): boolean {
  return clientHeight > 0 && clientWidth >= Math.min(leastWidth, window.innerWidth / 2)
}

/**
 * Keeps what the reader looks at where it is on screen, whatever grows, shrinks, comes or goes around it, and is the only one
 * to write the scroll position. The browser's own anchoring is off: not all browsers have it, it gives up at the top, where
 * history arrives, and its moves can't be told from the reader's.
 */
export class PlaceKeeper {
  readonly #elements: ScrollElements
  readonly #onRest: () => void
  #marks: Mark[] = []
  /** The scroll position and sizes as they were last seen. */
  #top = 0
  #markedAt = 0
  #width = 0
  #viewHeight = 0
  #contentHeight = 0
  #strutHeight = 0
  #isShown = false
  /** Scroll positions are rounded; what is lost would add up. */
  #remainder = 0
  /** Writing the position ends the glide of a wheel, key or finger. While one is under way the rows are shifted instead. */
  #slack = 0
  #restTimer: ReturnType<typeof setTimeout> | undefined

  /** `onRest`: the reader has stopped scrolling. It must call `keep`, which takes the slack back. */
  constructor(elements: ScrollElements, onRest: () => void) {
    this.#elements = elements
    this.#onRest = onRest
  }

  get isScrolling(): boolean {
    return this.#restTimer !== undefined
  }

  /** The largest scroll position, as of the last `keep`. */
  get end(): number {
    return Math.max(0, this.#contentHeight - this.#viewHeight)
  }

  get top(): number {
    return this.#top
  }

  /** How much lies above the view. More than the position says while rows that arrived there are shifted out of reach. */
  get above(): number {
    return this.#top - this.#slack
  }

  /**
   * What the reader has at the top of the view, as it was last seen: the innermost element, then what is around and below it. What is
   * below a picture comes first: whoever returns is there before the picture.
   */
  get readElements(): { element: Element; offset: number }[] {
    return [...this.#markBelow(shownPicture), ...this.#marks].map(({ element, top }) => ({ element, offset: top - this.#top }))
  }

  /**
   * Undoes what changes of the layout did to the place since the last call. Answers how far somebody else scrolled meanwhile.
   * `leavesRoom`: where too little is left below the place, up to half of the view stays empty instead of moving the place.
   */
  keep(leavesRoom = false): number {
    const { node, rows } = this.#elements
    const { scrollTop, clientWidth, clientHeight } = node
    const wasShown = this.#isShown
    this.#isShown = isLaidOut(node)
    // There is nothing to measure, and the marks stay good.
    if (!this.#isShown) return 0
    // A view that grows at the end pulls the position back, and one that was hidden or moved in the page has lost it.
    const isLost = scrollTop === 0 && (!wasShown || clientWidth !== this.#width || clientHeight !== this.#viewHeight)
    const isPulledBack = scrollTop < this.#top && (isLost || clientHeight > this.#viewHeight)
    const moved = isPulledBack ? 0 : scrollTop - this.#top
    if (moved !== 0) this.#noteScrolling()

    const present = this.#measure(this.#marks)
    const mark = this.#chooseMark(present, clientWidth !== this.#width)
    const drift = mark ? mark.top - this.#marks.find(({ element }) => element === mark.element)!.top : 0
    const from = this.#top + moved
    const isFarFromStart = from - Math.max(0, this.#slack, this.#slack - drift) > 2 * clientHeight
    const slack = this.isScrolling && isFarFromStart ? this.#slack - drift : 0
    const slackChange = slack - this.#slack
    if (slackChange !== 0) rows.style.marginTop = `${slack}px`
    const shift = drift + slackChange
    this.#slack = slack
    this.#width = clientWidth
    this.#viewHeight = clientHeight
    this.#fitStrut(leavesRoom && mark && !isPulledBack ? from + shift + clientHeight : 0)

    if (Math.abs(shift) > 0.01 || isPulledBack) this.#write(from + shift + this.#remainder)
    else this.#top = node.scrollTop
    if (moved !== 0 || !mark) this.#markView()
    else this.#marks = present.slice(present.indexOf(mark)).map((kept) => ({ ...kept, top: kept.top + slackChange }))
    return moved
  }

  /** Call `keep` first. `isGliding`: the next step follows at once, so marks that are near enough will do. */
  scrollTo(top: number, isGliding = false): void {
    if (!this.#isShown) return
    const from = this.#top
    this.#write(top)
    const areMarksNear = isGliding && Math.abs(this.#top - this.#markedAt) < this.#viewHeight / 2
    if (this.#top !== from && !areMarksNear) this.#markView()
  }

  /** This element stands for the place until the view is scrolled. Call `keep` first. */
  prefer(element: Element): void {
    this.#marks = this.#measure([{ element, isCut: false }, ...this.#marks.filter((mark) => mark.element !== element)])
  }

  dispose(): void {
    clearTimeout(this.#restTimer)
  }

  #noteScrolling(): void {
    clearTimeout(this.#restTimer)
    this.#restTimer = setTimeout(() => {
      this.#restTimer = undefined
      this.#onRest()
      // A picture moves either what is above it or what is below when it comes: the text that is read now is mostly below.
      const below = this.#markBelow(awaitedPicture)
      if (below.length > 0) this.#marks = [...below, ...this.#measure(this.#marks)]
    }, restTime)
  }

  /** When lines break anew, a text that begins above the view says less than the first that begins in it. */
  #chooseMark(present: readonly Mark[], isRewrapped: boolean): Mark | undefined {
    const whole = isRewrapped ? this.#marks.find(({ isCut, top }) => !isCut && top - this.#top < this.#viewHeight / 2) : undefined
    return present.find(({ element }) => element === whole?.element) ?? present[0]
  }

  /**
   * Without the strut the browser would move the position as soon as the content shrinks, even for a moment. It always reaches a
   * pixel beyond the view: where an answer first began to scroll, WebKit made a new layer and showed it empty for a few frames.
   */
  #fitStrut(lowestEnd: number): void {
    this.#contentHeight = this.#elements.content.offsetHeight
    const room = Math.floor(Math.min(lowestEnd, this.#contentHeight + this.#viewHeight / 2))
    const height = Math.max(this.#contentHeight, this.#viewHeight + 1, room)
    if (height !== this.#strutHeight) this.#elements.strut.style.translate = `0 ${height - 1}px`
    this.#strutHeight = height
  }

  #write(top: number): void {
    const { node } = this.#elements
    node.scrollTop = top
    this.#top = node.scrollTop
    this.#remainder = Math.abs(top - this.#top) < 1 ? top - this.#top : 0
  }

  #markView(): void {
    this.#marks = this.#measure(findPlaceMarks(this.#elements.rows, this.#elements.node.getBoundingClientRect()))
    this.#markedAt = this.#top
  }

  /** What begins below the pictures in the upper half of the view. */
  #markBelow(pictures: string): Mark[] {
    const { rows, node } = this.#elements
    const view = node.getBoundingClientRect()
    const top = findPictureEnd(rows, view, pictures)
    if (top === undefined) return []
    return this.#measure(findPlaceMarks(rows, { top, bottom: view.bottom }).filter(({ isCut }) => !isCut))
  }

  /** Leaves out those that are no longer in the page. */
  #measure(elements: readonly MarkedElement[]): Mark[] {
    const origin = this.#elements.content.getBoundingClientRect().top
    return elements.flatMap(({ element, isCut }) => {
      const { top, width, height } = element.getBoundingClientRect()
      return width > 0 || height > 0 ? { element, isCut, top: top - origin } : []
    })
  }
}
