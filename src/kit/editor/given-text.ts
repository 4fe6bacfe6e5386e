import { isPointerAtWork } from '../../ui/finger-at-work'

type Field = {
  getText(): string
  /** An input method is writing. */
  isComposing(): boolean
  /** Also ends the word of an input method. `isOthers`: it belongs to another owner than the one before. */
  show(text: string, isOthers?: boolean): void
}

/** What an owner gives a field late must take back nothing that the user has written since. */
export class GivenText {
  /** Texts that were reported and have not come back as a property yet. When they do, the user may have typed on. */
  private echoes: string[] = []
  /** A text that came while an input method was writing. It is shown afterwards, unless the user has written on in another one. */
  private withheld: string | null = null
  /** What the field held when that came. */
  private shownThen = ''

  constructor(private readonly field: Field) {}

  /**
   * After every change of the field. `held`: the property until then. Answers the text with what waits to be shown behind it, such as a
   * message that came back.
   */
  noteChange(text: string, held: string): string {
    const isLonger = this.shownThen.trim() !== '' && this.withheld?.startsWith(this.shownThen)
    const whole = isLonger ? text + this.withheld!.slice(this.shownThen.length) : text
    this.withheld = isLonger ? whole : null
    this.shownThen = text
    this.echoes = whole === held ? [] : [...this.echoes.slice(-16), whole]
    return whole
  }

  takeProperty(text: string): void {
    const echo = this.echoes.lastIndexOf(text)
    this.echoes = echo < 0 ? [] : this.echoes.slice(echo + 1)
    if (echo < 0) this.show(text)
  }

  show(text: string): void {
    this.withheld = null
    if (text === this.field.getText()) return
    // What a press has asked for shows at once, such as the empty field after Send. Not every browser ends the word at it.
    if (!this.field.isComposing() || isPointerAtWork()) return this.field.show(text)
    this.withheld = text
    this.shownThen = this.field.getText()
  }

  showWithheld(): void {
    if (this.withheld !== null) this.show(this.withheld)
  }

  /**
   * The field belongs to another owner from now on. Where the same words go along with it, an input method writes on in them; else its
   * next letter would carry them over, so they don't wait for its end.
   */
  changeOwner(text: string): void {
    this.echoes = []
    this.withheld = null
    if (text === this.field.getText()) return
    if (!this.field.isComposing()) return this.field.show(text, true)
    this.withheld = text
    queueMicrotask(() => {
      const next = this.withheld
      this.withheld = null
      if (next !== null) this.field.show(next, true)
    })
  }
}
