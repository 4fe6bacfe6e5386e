import { createStore } from 'zustand'
import { prefersReducedMotion } from '../../../ui/layout-transition'
import { isTyping } from '../../../ui/typing'
import { watchAim } from './aim'
import { createComposerKeyboardFollow } from './composer-keyboard-follow'
import { keepFocus } from './focus-keeper'
import { createFollowHolds, nextGlideTop } from './follow-step'
import { enterPositionHold, findViewEnd } from './hold-position'
import { PlaceKeeper, type ScrollElements } from './place-keeper'
import { findSelectedElement, listenToReader } from './reader-intent'
import { describePlace, findPlaceElement, type ReadingPlace } from './reading-places'

export type ScrollState = {
  node: HTMLElement | null
  /** The view follows the end. */
  isPinned: boolean
  isAtEnd: boolean
  /** The reader is moving the view just now. */
  isScrolling: boolean
  /** The turn that the reader is at. */
  activeTurnId: string | null
}

/** "moved": the view has been scrolled or laid out anew. "input": the reader did something. "read-back": towards the start. */
export type ScrollSignal = 'moved' | 'input' | 'read-back'

type Attachment = {
  node: HTMLElement
  keeper: PlaceKeeper
  holds: ReturnType<typeof createFollowHolds>
  keyboard: ReturnType<typeof createComposerKeyboardFollow>
  isAiming: () => boolean
}

const atEndTolerance = 24
/** What still arrives in a transcript that was just opened is no news: the end is kept without a glide. */
const settleTime = 400
/** By then the page has done what follows from an input: a card has opened, the view has moved. A busy page takes its frames. */
const [responseTime, responseFrames] = [300, 8]
/** With less of it in sight, what was opened can't be read. */
const leastOpened = 100

/** The one authority over a transcript's scroll position: it follows the end, or else keeps the reader's place. */
export class TranscriptScroller {
  readonly state = createStore<ScrollState>(() => ({ node: null, isPinned: true, isAtEnd: true, isScrolling: false, activeTurnId: null }))
  readonly #listeners = new Set<{ signal: ScrollSignal; listener: () => void }>()
  #attached: Attachment | null = null
  #frame = 0
  #settledAt = 0
  #stopAttending = () => {}
  /** Following is paused for what the reader does at the end. */
  #isAttending = false
  /** Following ends here. */
  #lastTop = Infinity
  /** After a swipe to the side or a step of the focus the view may move without anybody having meant to scroll. */
  readonly #sideSwipe = createRecentInput()
  readonly #focusMove = createRecentInput()
  /** The reader chose the active turn, and has not scrolled since. */
  #isTurnChosen = false

  /** Answers how to let go of the elements. */
  attach(elements: ScrollElements): () => void {
    const { node, content } = elements
    const stopped = new AbortController()
    const keeper = new PlaceKeeper(elements, () => this.sync())
    const keyboard = createComposerKeyboardFollow({
      scrollNode: node,
      scrollTo: (top) => this.scrollTo(top),
      canFollow: () => this.state.getState().isPinned,
      onRelease: () => this.sync(),
    })
    this.#attached = { node, keeper, keyboard, holds: createFollowHolds(node), isAiming: watchAim(node, stopped.signal) }
    this.#settledAt = performance.now() + settleTime

    // Told after layout and before paint, so nothing is ever seen out of place.
    const observer = new ResizeObserver((changes) => {
      this.sync(changes.some(({ target }) => target === node))
      this.#signal('moved')
    })
    for (const element of [node, ...content.children]) observer.observe(element)
    // A scroll that is made within a frame takes another one for its event, which the next key would have to wait for.
    const growth = new MutationObserver(() => isTyping() && this.state.getState().isPinned && this.sync())
    growth.observe(elements.rows, { subtree: true, childList: true, characterData: true })
    // Most events only tell of the last step of a glide.
    node.addEventListener('scroll', () => node.scrollTop === keeper.top || this.sync(), { passive: true, signal: stopped.signal })
    listenToReader(
      node,
      {
        onInput: () => this.#signal('input'),
        onReadBack: () => {
          if (node.scrollTop > 0) this.releaseAutoFollow()
          this.#signal('read-back')
        },
        onReadOn: () => {
          if (!this.state.getState().isAtEnd) return
          this.#pin()
          this.sync()
        },
        onSwipeAside: this.#sideSwipe.note,
        onFocusMove: this.#focusMove.note,
        onAttend: (element) => this.#attend(element),
        onJump: (to) => (to === 'end' ? this.goToBottom('instant') : this.#goToStart()),
      },
      stopped.signal,
    )
    keepFocus(node, { top: () => keeper.top, scrollTo: (top) => keeper.scrollTo(top) }, stopped.signal)
    enterPositionHold(node, (element, top) => this.#hold(element, top))
    this.#set({ node })

    return () => {
      this.#signal('input')
      stopped.abort()
      observer.disconnect()
      growth.disconnect()
      keeper.dispose()
      keyboard.dispose()
      this.#stopAttending()
      cancelAnimationFrame(this.#frame)
      this.#frame = 0
      this.#attached = null
    }
  }

  on(signal: ScrollSignal, listener: () => void): () => void {
    const entry = { signal, listener }
    this.#listeners.add(entry)
    return () => void this.#listeners.delete(entry)
  }

  /** Takes note of all that changed and was scrolled. Cheap when nothing was; `jumps`: the end is followed without a glide. */
  sync(jumps = false): void {
    if (!this.#attached) return
    const { keeper, keyboard, holds } = this.#attached
    const moved = keeper.keep(!this.state.getState().isPinned && !this.#isAttending)
    const distance = keeper.end - keeper.top
    if (moved !== 0 && !this.#sideSwipe.isRecent()) {
      this.#isTurnChosen = false
      // Whoever it was, the browser's search, the focus or the scrollbar: somebody wants to see something.
      if (moved < 0 && distance > 1) this.releaseAutoFollow()
      else if (moved > 0 && distance <= atEndTolerance) this.#pin()
      this.#signal('input')
      if (moved < 0 && !this.#focusMove.isRecent()) this.#signal('read-back')
    }
    if (this.state.getState().isPinned && distance > 1 && !keyboard.isHeld()) {
      if (jumps || performance.now() < this.#settledAt) {
        holds.spendAll()
        keeper.scrollTo(keeper.end)
      } else if (isTyping()) this.#follow(Infinity)
      else this.#glide()
    }
    this.#set({ isAtEnd: keeper.end - keeper.top <= atEndTolerance, isScrolling: keeper.isScrolling })
  }

  /** Whether less than so many heights of the view lie above it. */
  isNearStart(views: number): boolean {
    return this.#attached !== null && this.#attached.keeper.above < views * this.#attached.node.clientHeight
  }

  scrollTo(top: number): void {
    this.sync()
    this.#attached?.keeper.scrollTo(top)
    this.sync()
  }

  /** Brings the element's top this far below the top of the view and keeps it there. Answers whether the view moved. */
  align(element: Element, offset: number): boolean {
    this.sync()
    if (!this.#attached) return false
    const { node, keeper } = this.#attached
    const from = keeper.top
    const distance = element.getBoundingClientRect().top - node.getBoundingClientRect().top - offset
    if (Math.abs(distance) > 0.5) this.scrollTo(from + distance)
    keeper.prefer(element)
    return Math.abs(keeper.top - from) >= 0.5
  }

  /** Where the reader is. Null at the end, undefined while nothing has been on screen. */
  describePlace(): ReadingPlace | null | undefined {
    const { isPinned, isAtEnd } = this.state.getState()
    if (isPinned || isAtEnd) return null
    return describePlace(this.#attached?.keeper.readElements ?? []) ?? undefined
  }

  /** Brings the reader back there. Answers whether the view moved; null when there is no such place among what is drawn. */
  returnTo(place: ReadingPlace): boolean | null {
    const element = this.#attached && findPlaceElement(this.#attached.node, place)
    this.releaseAutoFollow()
    return element ? this.align(element, place.offset) : null
  }

  /** Goes to the end and follows it from there. */
  goToBottom(behavior: 'smooth' | 'instant' = 'smooth'): void {
    this.interrupt()
    this.#attached?.holds.spendAll()
    this.#pin()
    this.sync(behavior === 'instant')
  }

  /** Ends the jumps and holds that are under way. */
  interrupt(): void {
    this.sync()
    this.#signal('input')
  }

  releaseAutoFollow(): void {
    this.#stopAttending()
    this.#isAttending = false
    this.#set({ isPinned: false })
  }

  /** The turn at the reading line. */
  reportActiveTurn(activeTurnId: string | null): void {
    if (!this.#isTurnChosen) this.#set({ activeTurnId })
  }

  /** A turn near the end can't be scrolled up to the reading line, and is the active one all the same. */
  chooseActiveTurn(activeTurnId: string): void {
    this.#isTurnChosen = true
    this.#set({ activeTurnId })
  }

  #pin(lastTop = Infinity): void {
    this.#lastTop = lastTop
    this.#isTurnChosen = false
    this.#set({ isPinned: true })
  }

  #goToStart(): void {
    if (this.#attached?.node.scrollTop) this.releaseAutoFollow()
    this.scrollTo(0)
    this.#signal('read-back')
  }

  #glide(): void {
    const lastTime = performance.now()
    this.#frame ||= requestAnimationFrame(() => {
      this.sync()
      this.#frame = 0
      this.#follow(prefersReducedMotion() ? Infinity : performance.now() - lastTime)
    })
  }

  /** Goes as far towards the end as a glide does in this time: with `Infinity` all the way, in one frame instead of many. */
  #follow(elapsed: number): void {
    if (!this.#attached || !this.state.getState().isPinned || this.#attached.keyboard.isHeld()) return
    const { node, keeper, holds, isAiming } = this.#attached
    // What somebody is about to press stays under the mouse.
    if (isAiming()) return this.#glide()
    const { top, end } = keeper
    const viewHeight = node.clientHeight
    const hold = holds.find(top, end)
    const target = Math.max(top, Math.min(hold?.limit ?? end, this.#lastTop))
    keeper.scrollTo(nextGlideTop({ top, target, viewHeight, elapsed }), !hold)
    // On a zoomed page the last pixel may be out of reach.
    if (target - keeper.top >= 1 && keeper.top !== top) this.#glide()
    else if (hold || this.#lastTop < Infinity) {
      if (hold) holds.spend(hold.element)
      this.releaseAutoFollow()
    }
    // A short step ends among rows that are drawn, and the scroll event is soon enough for it.
    if (keeper.top - top > viewHeight / 2) this.#signal('moved')
  }

  /** Following pauses, and goes on by itself where the end is no farther away afterwards, or what opened would be out of sight. */
  #attend(element: Element): void {
    this.sync()
    if (!this.#attached) return
    const { node, keeper } = this.#attached
    const { top, bottom } = element.getBoundingClientRect()
    const view = node.getBoundingClientRect()
    if (top >= view.top && top < view.bottom) keeper.prefer(element)
    if (!this.state.getState().isPinned) return
    this.releaseAutoFollow()
    this.#isAttending = true
    const distance = keeper.end - keeper.top
    const opensOutOfSight = element.matches('[aria-expanded="false"]:not([aria-haspopup])') && findViewEnd(node) - bottom < leastOpened
    const resume = () => {
      this.#isAttending = false
      const grown = keeper.end - keeper.top - distance
      if (grown > 1 && !opensOutOfSight) return
      // Of something long the beginning is read first, below its header.
      const half = node.clientHeight / 2
      if (grown > half) return node.scrollBy({ top: half, behavior: prefersReducedMotion() ? 'instant' : 'smooth' })
      if (findSelectedElement(node)) {
        this.#stopAttending = afterResponse(resume)
        return
      }
      // What comes below something finished would push it out of sight. Only into what is at work more is written.
      const isAtWork = element.closest('[data-status="running"], [data-status="pending"]')
      this.#pin(grown > 1 && !isAtWork ? keeper.end : Infinity)
      this.sync()
    }
    this.#stopAttending = afterResponse(resume)
  }

  #hold(element: Element, top: number): () => void {
    const node = this.#attached?.node
    if (!node || this.state.getState().isPinned) return () => {}
    this.interrupt()
    const offset = top - node.getBoundingClientRect().top
    // The caller is in the middle of a change: the rest of it has happened by the next frame, which is still before paint.
    const align = () => element.isConnected && this.align(element, offset)
    align()
    const frame = requestAnimationFrame(() => {
      stop()
      align()
    })
    const stopListening = this.on('input', () => stop())
    const stop = () => {
      cancelAnimationFrame(frame)
      stopListening()
    }
    return stop
  }

  #signal(signal: ScrollSignal): void {
    for (const entry of this.#listeners) if (entry.signal === signal) entry.listener()
  }

  #set(change: Partial<ScrollState>): void {
    const held = this.state.getState()
    if (Object.entries(change).some(([key, value]) => held[key as keyof ScrollState] !== value)) this.state.setState(change)
  }
}

function createRecentInput() {
  let isRecent = false
  let stopWaiting = () => {}
  return {
    isRecent: () => isRecent,
    note(): void {
      stopWaiting()
      isRecent = true
      stopWaiting = afterResponse(() => (isRecent = false))
    },
  }
}

/** Answers how to call it off. */
function afterResponse(action: () => void): () => void {
  let frame = 0
  const wait = (frames: number) => {
    frame = requestAnimationFrame(() => (frames > 1 ? wait(frames - 1) : action()))
  }
  const timer = setTimeout(wait, responseTime, responseFrames)
  return () => {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
  }
}
