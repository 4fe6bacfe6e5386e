/** Page Up and Page Down of whoever is in the message field. Answers whether there was something to scroll. */
export function scrollTranscriptByPage({ key, target }: KeyboardEvent): boolean {
  const column = target instanceof Element ? target.closest('[data-composer-place]') : null
  const scroller = column?.querySelector<HTMLElement>('[data-scrollbar="chat"]')
  if (!scroller) return false
  // The transcript takes it as a key of its own, and stops following the end.
  scroller.dispatchEvent(new KeyboardEvent('keydown', { key }))
  const page = Math.max(scroller.clientHeight * 0.85, scroller.clientHeight - 60)
  scroller.scrollBy({ top: key === 'PageUp' ? -page : page })
  return true
}
