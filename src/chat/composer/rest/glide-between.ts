import { layoutTransitionMs as duration, prefersReducedMotion } from '../../../ui/layout-transition'

/** The easing of the transcript, whose end moves along (composer-keyboard-follow.ts). */
const easing = 'cubic-bezier(0.215, 0.61, 0.355, 1)'

/**
 * Changes the composer's layout and lets it glide from the old one to the new. The chat gets the room of the larger one meanwhile, so
 * that it is laid out once. `isWithKeyboard`: the end of the transcript goes with a keyboard already.
 */
export function glideBetween(card: HTMLElement, isWithKeyboard: boolean, change: () => void): void {
  const dock = card.closest<HTMLElement>('.mv-chat-dock')
  const row = card.querySelector<HTMLElement>('[data-text-and-footer]')
  const text = row?.querySelector<HTMLElement>('[data-text]')
  if (!dock || !row || !text || prefersReducedMotion()) return change()

  const measure = () => ({ dock: dock.offsetHeight, row: row.offsetHeight, text: text.getBoundingClientRect() })
  const from = measure()
  for (const animation of dock.getAnimations({ subtree: true })) if (animation.id === id) animation.cancel()
  change()
  const to = measure()
  const delta = Math.abs(to.dock - from.dock)
  const tell = (phase: string) => {
    const detail = { phase, direction: to.dock > from.dock ? 'expand' : 'collapse', delta, durationMs: duration }
    window.dispatchEvent(new CustomEvent('mv:composer-morph', { detail }))
  }
  // This change may have broken off another glide.
  if (delta < 1) return tell('release')

  // Chromium may begin one a frame late, which would show where it leads to.
  const timing = { id, duration, easing, fill: 'backwards' } as const
  const animate = (element: Element, keyframes: PropertyIndexedKeyframes) => element.animate(keyframes, timing)
  const tallest = Math.max(from.dock, to.dock)
  animate(row, { height: [`${from.row}px`, `${to.row}px`] })
  animate(text, { translate: [`${from.text.left - to.text.left}px ${from.text.top - to.text.top}px`, '0 0'] })
  for (const control of row.querySelectorAll('.mv-while-writing')) animate(control, { opacity: [0, 0, 1] })
  const end = animate(dock, { height: [`${tallest}px`, `${tallest}px`] })

  tell('hold')
  if (isWithKeyboard) return
  tell('glide')
  // By then the chat has the new room.
  end.onfinish = () => requestAnimationFrame(() => requestAnimationFrame(() => tell('release')))
}

const id = 'composer-rest'
