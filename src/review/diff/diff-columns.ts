/** Each holds a row for a line, or for what stands between two. */
type Column = { numbers: HTMLElement; lines: HTMLElement }

/** Old and new lines, or both in one. A search through all words of a diff would take longer than to draw some lines. */
export function listColumns({ shadowRoot }: Element): Column[] {
  const columns = [...(shadowRoot?.children ?? [])].find(({ tagName }) => tagName === 'PRE')?.children ?? []
  return [...columns].flatMap(({ children: [numbers, lines] }) => {
    return numbers instanceof HTMLElement && lines instanceof HTMLElement ? { numbers, lines } : []
  })
}

/**
 * Where lines above were left out, the component puts an element before the others, and all of them move within what surrounds
 * them: the browser would paint them anew. Here they keep their places.
 */
export function keepPlaces(container: Element, hasEvenRows: boolean): void {
  const left = [...(container.shadowRoot?.children ?? [])].find((element) => element instanceof HTMLElement && element.dataset.virtualizerBuffer === 'before')
  const height = hasEvenRows && left instanceof HTMLElement ? left.style.height : ''
  for (const column of listColumns(container).flatMap(({ numbers, lines }) => [numbers, lines])) {
    if (column.style.paddingTop !== height) column.style.paddingTop = height
  }
}
