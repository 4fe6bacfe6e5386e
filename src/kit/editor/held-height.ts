import { createPauseTimer } from '../../lib/pause-timer'

/** In milliseconds. After a longer pause the style sheet decides again: the phone may have been turned. */
const longestPause = 600
const held = { 'field-sizing': 'fixed', contain: 'strict' }

/**
 * A field that is as high as its text makes the browser lay out all that stands around it at each letter. So its height is held while
 * somebody types, until a line is added or taken away.
 */
export class HeldHeight {
  private field: HTMLTextAreaElement | null = null
  private isTallest = false
  private length = 0
  private readonly typing = createPauseTimer(longestPause, () => this.release())

  /** By then the browser has laid out the field anyway. */
  noteLetter(field: HTMLTextAreaElement): void {
    const { length } = field.value
    const isLonger = length > this.length
    this.length = length
    this.typing.note()
    const scrolls = field.scrollHeight > field.clientHeight
    if (!isLonger || (this.field && scrolls && !this.isTallest)) this.release()
    else if (!this.field) this.hold(field, scrolls)
  }

  readonly release = (): void => {
    if (!this.field) return
    this.field.removeEventListener('blur', this.release)
    for (const name of ['height', ...Object.keys(held)]) this.field.style.removeProperty(name)
    this.field = null
  }

  private hold(field: HTMLTextAreaElement, isTallest: boolean): void {
    this.field = field
    this.isTallest = isTallest
    field.addEventListener('blur', this.release)
    field.style.setProperty('height', `${field.offsetHeight}px`)
    for (const [name, value] of Object.entries(held)) field.style.setProperty(name, value)
  }
}
