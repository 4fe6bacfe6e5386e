import { recoverFocus } from '../../ui/row-focus'

/** For an entry that was just deleted and is still drawn. The keys go on at the next one, else at what stands above the list. */
export function handOnFocus(id: string): void {
  // A pointer needs no focus, and on a phone a field would bring up the keyboard.
  if (!document.activeElement?.matches(':focus-visible')) return
  const entries = [...document.querySelectorAll<HTMLElement>('[data-knowledge-entry-id]')]
  const index = entries.findIndex(({ dataset }) => dataset.knowledgeEntryId === id)
  const field = entries[index]?.closest('ul, [role="list"]')?.parentElement?.querySelector<HTMLElement>('textarea, button')
  recoverFocus(() => [entries[index + 1], entries[index - 1], field].find((heir) => heir?.isConnected) ?? null)
}
