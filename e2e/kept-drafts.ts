import type { Page } from '@playwright/test'

/** What a crash would leave of messages and files that are half written. The window must have kept some draft before. */
export function readKeptDrafts(page: Page): Promise<{ id: string; text?: string }[]> {
  return page.evaluate(
    () =>
      new Promise((resolve) => {
        const opening = indexedDB.open('morvalen-drafts')
        opening.addEventListener('success', () => {
          const reading = opening.result.transaction('records').objectStore('records').getAll()
          reading.addEventListener('success', () => {
            opening.result.close()
            resolve(reading.result)
          })
        })
      }),
  )
}
