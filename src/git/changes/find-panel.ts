/** Where the keys go on when the last change is gone. On "Sync" or "Publish" the next one would send the branch out. */
export function findPanel(): HTMLElement | null {
  return document.querySelector('[data-sync]')?.closest<HTMLElement>('[tabindex="-1"]') ?? null
}
