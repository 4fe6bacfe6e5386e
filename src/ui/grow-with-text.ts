/**
 * Reference for text areas with the class `field-sizing-content`: makes them as high as their text where the browser can't do it,
 * such as Safari before 26.2. Their number of rows is changed, so that limits and sizes in their styles still hold.
 */
export function growWithText(textarea: HTMLTextAreaElement | null): (() => void) | undefined {
  if (!textarea?.classList.contains('field-sizing-content') || CSS.supports('field-sizing', 'content')) return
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
  const forget = followValue(textarea, () => queueMicrotask(fit))
  return () => {
    size.disconnect()
    forget()
  }
}

/**
 * React writes every new value of a text area into its content as well. That content is of no use here, and changing it below the
 * focus makes Safari work out the styles of the whole page anew with each key, because some of them ask for `:has(:focus-visible)`.
 * So the value is taken here in its place.
 */
function followValue(textarea: HTMLTextAreaElement, onChange: () => void): () => void {
  let known = textarea.value
  Object.defineProperty(textarea, 'defaultValue', {
    configurable: true,
    get: () => known,
    set(value: string) {
      known = value
      onChange()
    },
  })
  return () => void Reflect.deleteProperty(textarea, 'defaultValue')
}
