import { callPhone, followPhone, isAndroid } from '../../runtime/phone-plugins'

/** As long as the keyboard itself takes. */
const slideMs = 250
const easing = 'cubic-bezier(0.38, 0.7, 0.125, 1)'

/** How much of the chat the composer covers while it slides: see chat-view.css. */
const coveredVariable = '--mv-kb-scroll-inset'

const root = () => document.documentElement
const tell = (event: string, detail: object) => void window.dispatchEvent(new CustomEvent(event, { detail }))
const markOpen = (isOpen: boolean) => void root().classList.toggle('mv-keyboard-open', isOpen)

/** Keeps what is written above the keyboard of the screen. */
export function followKeyboard(): () => void {
  return isAndroid() ? followShrinkingPage() : followCoveringKeyboard()
}

function listen(handlers: Record<string, (event: { keyboardHeight?: number }) => void>): () => void {
  const stops = Object.entries(handlers).map(([event, handler]) => followPhone('Keyboard', event, handler))
  return () => {
    for (const stop of stops) stop()
    markOpen(false)
  }
}

/** Android makes the page lower by itself. */
function followShrinkingPage(): () => void {
  const settle = (open: boolean) => tell('mv:keyboard-settled', { open })
  return listen({
    keyboardWillShow: () => markOpen(true),
    keyboardDidShow: () => settle(true),
    keyboardWillHide: () => markOpen(false),
    keyboardDidHide: () => settle(false),
  })
}

/**
 * An iPhone lays its keyboard over the page. The composer goes up and down with it by a transform alone, and the page is laid out
 * anew once, while the keyboard rests.
 */
function followCoveringKeyboard(): () => void {
  let height = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const findDock = () =>
    document.activeElement?.closest<HTMLElement>('.mv-chat-dock') ?? document.querySelector<HTMLElement>('.mv-chat-dock')
  const layOut = (inset: number) => {
    markOpen(inset > 0)
    root().style.setProperty('--mv-keyboard-inset', `${inset}px`)
  }
  /** The end of the chat can be scrolled clear of the composer on its way. */
  const cover = (distance: number) => root().style.setProperty(coveredVariable, `${distance}px`)
  /** The composer that is on its way. */
  let moved: HTMLElement | null = null
  const putBack = () => {
    moved?.style.removeProperty('transition')
    moved?.style.removeProperty('transform')
    moved = null
  }
  const move = (dock: HTMLElement | null, distance: number, isAnimated: boolean) => {
    // The focus may have gone to another one, or nowhere.
    if (dock !== moved) putBack()
    if (!dock) return
    moved = dock
    dock.style.transition = isAnimated ? `transform ${slideMs}ms ${easing}` : 'none'
    dock.style.transform = `translateY(${-distance}px)`
  }
  const settle = (open: boolean) => {
    layOut(height)
    cover(0)
    putBack()
    tell('mv:keyboard-settled', { open })
  }
  const settleLater = (open: boolean) => {
    timer = setTimeout(() => settle(open), slideMs + 20)
  }
  /** The bar of panels below the composer goes with the keyboard's coming. */
  const measureSlide = () => {
    const layout = document.querySelector('.mv-main-layout')
    return Math.max(0, height - (layout ? parseFloat(getComputedStyle(layout).paddingBottom) || 0 : 0))
  }

  const show = ({ keyboardHeight = 0 }) => {
    clearTimeout(timer)
    const wasOpen = height > 0
    height = Math.round(keyboardHeight)
    const dock = findDock()
    // A row of suggestions came or went, or something else than a message is written.
    if (wasOpen || !dock?.contains(document.activeElement)) return settle(true)
    const slide = measureSlide()
    cover(slide)
    move(dock, slide, true)
    tell('mv:keyboard-anim', { phase: 'show', slide, durationMs: slideMs, easing })
    settleLater(true)
  }
  const hide = () => {
    if (height === 0) return
    clearTimeout(timer)
    const dock = findDock()
    // More than enough, until it can be measured: the chat may not lose its place meanwhile.
    cover(height)
    layOut(0)
    const slide = measureSlide()
    cover(slide)
    height = 0
    move(dock, slide, false)
    // Else the browser would see only the end of the way.
    dock?.getBoundingClientRect()
    move(dock, 0, true)
    tell('mv:keyboard-anim', { phase: 'hide', slide, durationMs: slideMs, easing })
    settleLater(false)
  }
  callPhone('Keyboard', 'setAccessoryBarVisible', { isVisible: false }).catch(() => {})
  const stop = listen({ keyboardWillShow: show, keyboardWillHide: hide })
  return () => {
    clearTimeout(timer)
    stop()
    for (const variable of ['--mv-keyboard-inset', coveredVariable]) root().style.removeProperty(variable)
  }
}
