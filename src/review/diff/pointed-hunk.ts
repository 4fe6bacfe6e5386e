import { lineSelector, readLine } from './line-keys'
import { holdsLine, type ParsedFileDiff } from './patch-file-diff'

/** Marks the buttons of the hunk whose lines are pointed at or have the focus: those of the others would only hide code. */
export function followPointedHunk(container: HTMLElement, { hunks }: ParsedFileDiff): () => void {
  const listeners = new AbortController()
  const move = (mark: string, index: number) => {
    const buttons = container.querySelector(`:scope > [data-hunk="${index}"]`)
    if (buttons?.hasAttribute(mark)) return
    for (const other of container.querySelectorAll(`:scope > [${mark}]`)) other.removeAttribute(mark)
    buttons?.setAttribute(mark, '')
  }
  const follow = (mark: string, enter: string, leave: string) => {
    // Outside of the diff nobody hears of a way from one of its lines to the next.
    container.shadowRoot?.addEventListener(
      enter,
      (event) => {
        const line = event.composedPath().find((element) => element instanceof HTMLElement && element.matches(lineSelector))
        if (!line) return
        const { side, lineNumber } = readLine(line as HTMLElement)
        move(
          mark,
          hunks.findIndex((hunk) => holdsLine(hunk, side, lineNumber)),
        )
      },
      { signal: listeners.signal },
    )
    container.addEventListener(leave, () => move(mark, -1), { signal: listeners.signal })
    listeners.signal.addEventListener('abort', () => move(mark, -1))
  }
  follow('data-pointed', 'pointerover', 'pointerleave')
  follow('data-focused', 'focusin', 'focusout')
  return () => listeners.abort()
}
