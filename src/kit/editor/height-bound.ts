const variable = '--mv-prompt-bound'

/** Keeps the editor so low that everything around it still fits into an ancestor. Answers how to stop. */
export function keepWithinAncestor(wrapper: HTMLElement, scroller: HTMLElement, selector: string, gap: number): () => void {
  const bound = wrapper.parentElement?.closest(selector)
  const branch = bound && Array.from(bound.children).find((child) => child.contains(wrapper))
  if (!bound || !(branch instanceof HTMLElement)) return () => {}

  const measure = () => {
    const room = `${Math.floor(bound.clientHeight - (branch.offsetHeight - scroller.offsetHeight) - gap)}px`
    if (wrapper.style.getPropertyValue(variable) !== room) wrapper.style.setProperty(variable, room)
  }
  let frame = 0
  // Written a frame later: the answer changes the size of what is observed.
  const observer = new ResizeObserver(() => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(measure)
  })
  observer.observe(bound)
  observer.observe(branch)
  const lastLine = new ResizeObserver(() => {
    if (isWritingAtEnd(scroller)) scroller.scrollTop = scroller.scrollHeight
  })
  lastLine.observe(scroller)
  return () => {
    cancelAnimationFrame(frame)
    observer.disconnect()
    lastLine.disconnect()
    wrapper.style.removeProperty(variable)
  }
}

/** An editor that gets lower would hide the line that is being written until the next key. */
function isWritingAtEnd(scroller: HTMLElement): boolean {
  const field = document.activeElement
  if (!field || !scroller.contains(field)) return false
  if (field instanceof HTMLTextAreaElement) return field.selectionEnd === field.value.length
  return field.lastElementChild?.contains(getSelection()?.focusNode ?? null) ?? false
}
