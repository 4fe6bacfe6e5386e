/**
 * Calls `update` after a change of one of the media queries, after a window resize and after the other named window
 * events, at most once a frame. Answers the function that stops it.
 */
export function followMediaQueries(queries: string[], update: () => void, windowEvents = ['resize']): () => void {
  let frame = 0
  const schedule = () => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(update)
  }
  const lists = queries.map((query) => matchMedia(query))
  for (const event of windowEvents) window.addEventListener(event, schedule)
  for (const list of lists) watch(list, schedule)
  return () => {
    cancelAnimationFrame(frame)
    for (const event of windowEvents) window.removeEventListener(event, schedule)
    for (const list of lists) unwatch(list, schedule)
  }
}

// Older web views know media queries only with their first listener interface.

function watch(list: MediaQueryList, listener: () => void): void {
  if (typeof list.addEventListener === 'function') list.addEventListener('change', listener)
  else list.addListener(listener)
}

function unwatch(list: MediaQueryList, listener: () => void): void {
  if (typeof list.removeEventListener === 'function') list.removeEventListener('change', listener)
  else list.removeListener(listener)
}
