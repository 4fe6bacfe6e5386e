/** How long (ms) a sentence stays, so that it can be found and read again. */
const lastingTime = 10_000

let region: HTMLElement | null = null

/**
 * Tells those who can't see it, in a few words, what has just happened. There is one region for the whole window: what is said with
 * a view that goes away would be lost. Whatever shows as a notice or a status is read out by itself.
 */
export function say(text: string): void {
  region ??= createRegion()
  const sentence = document.createElement('p')
  sentence.textContent = text
  region.append(sentence)
  setTimeout(() => sentence.remove(), lastingTime)
}

/** Begun early: what is in a region when it appears is not read out. */
export function prepareToSay(): void {
  region ??= createRegion()
}

function createRegion(): HTMLElement {
  const created = document.createElement('div')
  created.ariaLive = 'polite'
  created.className = 'sr-only'
  document.body.append(created)
  return created
}
