/** Each holds a row for a line, or for what stands between two. */
type Column = { numbers: HTMLElement; lines: HTMLElement }

/** Old and new lines, or both in one. A search through all words of a diff would take longer than to draw some lines. */
export function listColumns({ shadowRoot }: Element): Column[] {
  const columns = [...(shadowRoot?.children ?? [])].find(({ tagName }) => tagName === 'PRE')?.children ?? []
  return [...columns].flatMap(({ children: [numbers, lines] }) => {
    return numbers instanceof HTMLElement && lines instanceof HTMLElement ? { numbers, lines } : []
  })
}

/** The names of what stands between the lines that are drawn, and of what has the focus there. */
export function listDrawnNotes(container: HTMLElement): string[] {
  const rows = listColumns(container).flatMap(({ lines }) => [...lines.children].filter((row) => row.hasAttribute('data-line-annotation')))
  const names = rows.flatMap((row) => [...row.querySelectorAll('slot')].map(({ name }) => name))
  return [...names, container.querySelector(':scope > :focus-within')?.slot ?? '']
}
