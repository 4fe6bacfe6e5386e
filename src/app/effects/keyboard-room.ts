/** Less is a bar of the browser, or a rounding. */
const smallestKeyboard = 40

/**
 * Safari lays its keyboard over the page, whatever the page asks for, and moves the window about until the caret shows: the
 * buttons below a field stay hidden. So the page gives way by itself. Answers the function that stops it.
 */
export function giveWayToKeyboard(): () => void {
  const viewport = window.visualViewport
  const root = document.documentElement
  if (!viewport) return () => {}
  let covered = 0
  const update = () => {
    const height = Math.round(window.innerHeight - viewport.height * viewport.scale)
    const next = height < smallestKeyboard ? 0 : height
    if (next !== covered) {
      covered = next
      root.classList.toggle('mv-keyboard-open', covered > 0)
      root.style.setProperty('--mv-keyboard-inset', `${covered}px`)
      if (covered > 0) showWrittenLine()
    }
    if (covered > 0 && viewport.scale === 1 && viewport.offsetTop > 0) window.scrollTo(0, 0)
  }
  viewport.addEventListener('resize', update)
  viewport.addEventListener('scroll', update)
  return () => {
    viewport.removeEventListener('resize', update)
    viewport.removeEventListener('scroll', update)
    root.classList.remove('mv-keyboard-open')
    root.style.removeProperty('--mv-keyboard-inset')
  }
}

/** An editor may be higher than what is left of the window, and wider: only the line with the caret has to show. */
function showWrittenLine(): void {
  const field = document.activeElement
  const editor = field?.closest('.cm-scroller')
  const { focusNode = null } = editor ? (getSelection() ?? {}) : {}
  const line = (focusNode instanceof Element ? focusNode : focusNode?.parentElement)?.closest('.cm-line')
  const sideways = editor?.scrollLeft ?? 0
  ;(line ?? field)?.scrollIntoView({ block: 'nearest' })
  if (editor) editor.scrollLeft = sideways
}
