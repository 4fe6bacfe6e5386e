import { isTextEntryTarget } from '../../ui/text-entry'

/** Less is a bar of the browser, or a rounding. */
const smallestKeyboard = 40
/** In milliseconds. By then what lies around a field has its new size, too. */
const timeToSettle = 600

/**
 * Safari lays its keyboard over the page, whatever the page asks for, and moves the window about until the caret shows: the
 * buttons below a field stay hidden. So the page gives way by itself. Others make the window lower. Answers the function that
 * stops it.
 */
export function giveWayToKeyboard(): () => void {
  const viewport = window.visualViewport
  const root = document.documentElement
  if (!viewport) return () => {}
  let covered = 0
  let size = { width: window.innerWidth, height: window.innerHeight }
  let stopShowing = () => {}
  const update = () => {
    const height = Math.round(window.innerHeight - viewport.height * viewport.scale)
    const next = height < smallestKeyboard ? 0 : height
    const isLower = window.innerWidth === size.width && size.height - window.innerHeight >= smallestKeyboard
    size = { width: window.innerWidth, height: window.innerHeight }
    const hasChanged = next !== covered
    if (hasChanged) {
      covered = next
      root.classList.toggle('mv-keyboard-open', covered > 0)
      root.style.setProperty('--mv-keyboard-inset', `${covered}px`)
    }
    if (hasChanged ? covered > 0 : isLower && matchMedia('(pointer: coarse)').matches) {
      stopShowing()
      stopShowing = keepWrittenLineShown()
    }
    // The page may stay moved away after the keyboard has gone.
    if (viewport.scale === 1 && viewport.offsetTop > 0) window.scrollTo(0, 0)
  }
  update()
  viewport.addEventListener('resize', update)
  viewport.addEventListener('scroll', update)
  return () => {
    viewport.removeEventListener('resize', update)
    viewport.removeEventListener('scroll', update)
    stopShowing()
    root.classList.remove('mv-keyboard-open')
    root.style.removeProperty('--mv-keyboard-inset')
  }
}

/** The same for the phone's application, where the phone makes the room and tells when that is done. */
export function followPhoneKeyboard(): () => void {
  let stopShowing = () => {}
  const update = (event: Event) => {
    stopShowing()
    if ((event as CustomEvent<{ open: boolean }>).detail.open) stopShowing = keepWrittenLineShown()
  }
  window.addEventListener('mv:keyboard-settled', update)
  return () => {
    window.removeEventListener('mv:keyboard-settled', update)
    stopShowing()
  }
}

/** Panels measure the room that is left to them, and shrink after the window. Answers the function that stops it. */
function keepWrittenLineShown(): () => void {
  const field = document.activeElement
  if (!isTextEntryTarget(field)) return () => {}
  const sizes = new ResizeObserver(() => document.activeElement === field && showWrittenLine(field!))
  for (let around = field!.parentElement; around; around = around.parentElement) sizes.observe(around)
  const timer = setTimeout(() => sizes.disconnect(), timeToSettle)
  return () => {
    clearTimeout(timer)
    sizes.disconnect()
  }
}

/** An editor may be higher than what is left of the window, and wider: only the line with the caret has to show. */
function showWrittenLine(field: Element): void {
  const editor = field.closest('.cm-scroller')
  const { focusNode = null } = editor ? (getSelection() ?? {}) : {}
  const line = (focusNode instanceof Element ? focusNode : focusNode?.parentElement)?.closest('.cm-line')
  const sideways = editor?.scrollLeft ?? 0
  // What is done with the text stands beside the field. Where there is no room for both, the line comes first.
  field.closest('section, form, [role="group"]')?.scrollIntoView({ block: 'nearest' })
  ;(line ?? field).scrollIntoView({ block: 'nearest' })
  if (editor) editor.scrollLeft = sideways
}
