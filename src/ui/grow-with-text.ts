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
  // React writes every new value into the content as well.
  const value = new MutationObserver(fit)
  value.observe(textarea, { childList: true, characterData: true, subtree: true })
  return () => {
    size.disconnect()
    value.disconnect()
  }
}
