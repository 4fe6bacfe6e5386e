// oxlint-disable-next-line no-control-regex
const signals = /\x1b\](\d{0,4});?([^\x07\x1b]*)(?:\x07|\x1b\\)|\x1b[P^_X][^\x1b]*\x1b\\|\x1b\[23(?:;\d*)*t|\x07/g

/** What shells call their window at every prompt: the user, the machine and the folder, which says nothing here. */
const promptTitle = /^[^\s@]+@[^\s:]+:/

/**
 * What a program tells beside its text. Output comes in whole sequences, so the end of a title is not taken for a bell.
 * An empty title: it has none of its own (any more).
 */
export function readSignals(output: string): { title?: string; hasRung: boolean } {
  let title: string | undefined
  let hasRung = false
  for (const [sequence, kind, text = ''] of output.matchAll(signals)) {
    if (sequence === '\x07') hasRung = true
    // Editors ask for the title from before them, which was the shell's.
    else if (sequence.startsWith('\x1b[')) title = ''
    else if (kind === '0' || kind === '2') title = promptTitle.test(text) ? '' : text.trim()
  }
  return { title, hasRung }
}
