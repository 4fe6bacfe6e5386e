/*
 * Builds the elements of a terminal and puts them in the mount in place of whatever it held. They
 * come without listeners; the caller gets them back to draw on and to wire up.
 */
import type { SurfaceOptions } from './surface'

export type SurfaceElements = ReturnType<typeof placeElements>

/** Fills the element with the canvas, its text for screen readers, the text field that takes the keyboard, and the scrollbar. */
export function placeElements(mount: HTMLElement, { labels }: SurfaceOptions) {
  const canvas = document.createElement('canvas')
  canvas.className = 'mv-terminal-canvas'
  canvas.setAttribute('aria-hidden', 'true')
  // The canvas counts device pixels: 800 CSS pixels at a ratio of 1.5 make 1200. A mount out of
  // sight measures 0, which is raised to 1.
  canvas.width = Math.max(1, Math.round(mount.clientWidth * devicePixelRatio))
  canvas.height = Math.max(1, Math.round(mount.clientHeight * devicePixelRatio))

  const text = document.createElement('div')
  text.className = 'mv-terminal-text'
  text.role = 'log'
  text.setAttribute('aria-label', labels.text)
  // Rows that are taken away again are not announced.
  text.setAttribute('aria-relevant', 'additions')
  text.dir = 'ltr'

  const input = document.createElement('textarea')
  input.className = 'mv-terminal-input'
  input.setAttribute('aria-label', labels.input)
  if (labels.inputHint) input.setAttribute('aria-description', labels.inputHint)
  input.setAttribute('autocorrect', 'off')
  input.autocapitalize = 'off'
  input.autocomplete = 'off'
  input.spellcheck = false
  input.dir = 'ltr'
  input.rows = 1

  const scrollbar = document.createElement('div')
  scrollbar.className = 'mv-terminal-scrollbar'
  scrollbar.role = 'scrollbar'
  scrollbar.setAttribute('aria-label', labels.scrollbar)
  scrollbar.setAttribute('aria-orientation', 'vertical')
  // Can take the focus from a press or a script, but Tab passes it by.
  scrollbar.tabIndex = -1
  // Stays hidden until `Scrollbar.update` finds more rows than fit.
  scrollbar.hidden = true
  const thumb = document.createElement('div')
  thumb.className = 'mv-terminal-scrollbar-thumb'
  scrollbar.append(thumb)

  mount.replaceChildren(canvas, text, input, scrollbar)
  return { canvas, text, input, scrollbar, thumb }
}
