import type { Surface } from './surface'

/** In milliseconds. Output may change the screen with every frame, faster than anybody listens. */
const pause = 250
const rushPause = 1000

/**
 * The rows as text over the canvas, which screen readers can't see. They read out the rows that are added. One that changes is
 * being typed in, or belongs to a program that paints the whole screen.
 */
export class ScreenText {
  private shown: readonly string[] = []
  private wasReplaced = false
  private isRushing = false
  private isOld = false
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly surface: Surface,
    readonly element: HTMLElement,
  ) {
    surface.signal.addEventListener('abort', () => clearTimeout(this.timer))
  }

  /** What is shown next was printed long ago, and is there to be read, not to be read out. */
  showOld(): void {
    this.isOld = true
  }

  /** To be called when something new is drawn. */
  update(): void {
    // At once, or new output would come with it.
    if (this.isOld) return this.write()
    this.timer ??= setTimeout(
      () => {
        this.timer = undefined
        this.write()
      },
      this.isRushing ? rushPause : pause,
    )
  }

  private write(): void {
    const { element, shown } = this
    element.ariaLive = this.isOld ? 'off' : 'polite'
    this.isOld = false
    const rows = this.readRows()
    const gone = this.countGone(rows)
    for (let count = gone; count > 0; count -= 1) element.firstChild?.remove()
    rows.forEach((text, index) => {
      if (text === shown[index + gone]) return
      const row = element.children[index] ?? element.appendChild(document.createElement('div'))
      row.textContent = text
    })
    while (element.childElementCount > rows.length) element.lastChild?.remove()
    this.shown = rows
  }

  /** Down to the last one that has text. */
  private readRows(): string[] {
    const rows = this.surface.snapshot?.rowData.map(({ text }) => text) ?? []
    return rows.slice(0, rows.findLastIndex((text) => text !== '') + 1)
  }

  /** How many of the rows have gone up out of sight. */
  private countGone(rows: readonly string[]): number {
    const { shown, surface } = this
    this.isRushing = false
    if (shown.length === 0 || surface.core.isAlternateScreen() || !surface.core.isViewportActive()) return 0
    // The last one may have been typed in since.
    const finished = shown.slice(0, -1)
    let gone = 0
    while (gone < finished.length && finished.slice(gone).some((text, index) => text !== rows[index])) gone += 1
    // A screen reader that spoke all that rushes by would say nothing else for minutes.
    const isReplaced = gone > 0 && gone === finished.length
    this.isRushing = isReplaced && this.wasReplaced
    this.wasReplaced = isReplaced
    return this.isRushing ? 0 : gone
  }
}
