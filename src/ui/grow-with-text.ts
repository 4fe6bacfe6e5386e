/**
 * Reference for text areas. One with the class `field-sizing-content` becomes as high as its text also where the browser can't do it,
 * such as Safari before 26.2. Its number of rows is changed, so that limits and sizes in its styles still hold.
 */
export function growWithText(textarea: HTMLTextAreaElement | null): (() => void) | undefined {
  if (!textarea) return
  if (!textarea.classList.contains('field-sizing-content') || CSS.supports('field-sizing', 'content')) return takeOverContent(textarea)
  const fit = () => {
    // What lies around keeps its height meanwhile: it would scroll.
    textarea.style.marginBottom = `${textarea.offsetHeight}px`
    textarea.rows = 1
    const { lineHeight, paddingTop, paddingBottom } = getComputedStyle(textarea)
    const textHeight = textarea.scrollHeight - parseFloat(paddingTop) - parseFloat(paddingBottom)
    // The least height from its styles may end within a line, which needs no row.
    textarea.rows = Math.floor(textHeight / parseFloat(lineHeight) + 0.1) || 1
    textarea.style.marginBottom = ''
  }
  const size = new ResizeObserver(fit)
  size.observe(textarea)
  takeOverContent(textarea, () => queueMicrotask(fit))
  return () => size.disconnect()
}

/**
 * React writes every new value of a text area into its content as well. That content is of no use here, and changing it has a price:
 * in Chromium, Undo goes no further back at once than to when anything last left the page, and so takes back one letter at a time.
 * Below the focus Safari works out the styles of the whole page anew with each key, because some of them ask for `:has(:focus-visible)`.
 * So the value is taken here in its place, and stays so: React lets go of a reference that changes before it writes.
 */
function takeOverContent(textarea: HTMLTextAreaElement, onChange?: () => void): undefined {
  let known = textarea.value
  Object.defineProperty(textarea, 'defaultValue', {
    configurable: true,
    get: () => known,
    set(value: string) {
      known = value
      onChange?.()
    },
  })
}
