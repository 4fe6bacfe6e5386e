import { type RefObject, useLayoutEffect } from 'react'

// A row of facts that is too narrow loses its least important ones, so that the model's name stays readable.

function fitFactsRow(row: Element): void {
  const model = row.querySelector('[data-fact-model]')
  if (!model) return
  const facts = [...row.querySelectorAll<HTMLElement>('[data-fact-priority]')]
  for (const fact of facts) fact.style.display = ''
  for (const fact of facts.sort((one, other) => Number(one.dataset.factPriority) - Number(other.dataset.factPriority))) {
    if (model.scrollWidth <= model.clientWidth + 1) return
    fact.style.display = 'none'
  }
}

let observer: ResizeObserver | undefined

/** Out here, because a function made within the effect would hold its row, and with it all elements around, for good. */
const fitResized = (entries: ResizeObserverEntry[]) => entries.forEach(({ target }) => fitFactsRow(target))

/** `content` changes when the facts do. The row's width must not depend on them. */
export function useFactsRowFit(rowRef: RefObject<HTMLElement | null>, content: string): void {
  useLayoutEffect(() => {
    const row = rowRef.current
    if (!row) return undefined
    // An observer reports once at its start, before the paint and when the layout is known anyway.
    observer ??= new ResizeObserver(fitResized)
    observer.observe(row)
    return () => observer?.unobserve(row)
  }, [rowRef, content])
}
