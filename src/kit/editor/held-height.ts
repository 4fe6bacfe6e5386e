import { createPauseTimer } from '../../lib/pause-timer'

/** In milliseconds. After a longer pause the style sheet decides again: the phone may have been turned. */
const longestPause = 600
const held = { 'field-sizing': 'fixed', contain: 'strict' }

/**
 * A field that is as high as its text makes the browser lay out all that stands around it at each letter. So while somebody types it
 * keeps its height, and only gets another one with a new line.
 */
export class HeldHeight {
  private field: HTMLTextAreaElement | null = null
  private height = 0
  private length = 0
  private readonly typing = createPauseTimer(longestPause, () => this.release())

  /** By then the browser has laid out the field anyway. */
  noteLetter(field: HTMLTextAreaElement): void {
    const { length } = field.value
    const isLonger = length > this.length
    this.length = length
    this.typing.note()
    if (!isLonger) return this.release()
    const height = field.scrollHeight
    if (this.field && height <= this.height) return
    // The style sheet still says how high it may get.
    this.height = height
    field.style.setProperty('height', `${height}px`)
    if (!this.field) this.hold(field)
  }

  readonly release = (): void => {
    if (!this.field) return
    this.field.removeEventListener('blur', this.release)
    for (const name of ['height', ...Object.keys(held)]) this.field.style.removeProperty(name)
    this.field = null
  }

  private hold(field: HTMLTextAreaElement): void {
    this.field = field
    field.addEventListener('blur', this.release)
    for (const [name, value] of Object.entries(held)) field.style.setProperty(name, value)
  }
}
