import type { Page } from '@playwright/test'
import { openDevtools } from './engine'

/** Begins a word with an input method and leaves it unfinished, as someone who writes Japanese does all the time. */
export async function compose(page: Page, text: string): Promise<void> {
  const session = await openDevtools(page)
  await session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
}
