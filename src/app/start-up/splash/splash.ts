import './splash.css'

// The page brings an empty layer above everything, `initial-loading`, on which a desktop window that has no server yet tells
// why. It goes once the window has started.

const fadeTime = 300

function findSplash(): HTMLElement | null {
  return document.getElementById('initial-loading')
}

/** `withLogo`: nothing else shows it yet. */
export function sayOnSplash(text: string, { withLogo = false } = {}): void {
  const splash = findSplash()
  if (!splash) return
  splash.textContent = text
  if (withLogo) splash.prepend(Object.assign(new Image(80, 80), { src: '/icon.svg', alt: '' }))
}

export function readSplash(): string {
  return findSplash()?.textContent ?? ''
}

/** Fades the layer out after `delay` ms. Answers how to call that off while it hasn't begun. */
export function fadeSplash(delay: number): () => void {
  const timer = setTimeout(() => {
    const splash = findSplash()
    splash?.classList.add('fade-out')
    setTimeout(() => splash?.remove(), fadeTime)
  }, delay)
  return () => clearTimeout(timer)
}
