// Programs ask the terminal what it is and how it stands. Each question is answered once, by typing: whoever shows old output
// again must not find the questions in it.

/** Attributes, status and cursor, modes, colours, settings, the window's size, the keyboard's state, the terminal's name. */
const question =
  // oxlint-disable-next-line no-control-regex
  /\x05|\x1bZ|\x1b\[(?:[>=?]?[\d;]*c|\??\d*n|\??\d*\$p|(?:1[1-9]|2[01])t|\?u|>\d*q)|\x1b\](?:1\d|4;\d+);\?(?:\x07|\x1b\\)|\x1bP[$+]q[^\x1b]*\x1b\\/g

export function withoutQuestions(output: string): { rest: string; questions: string } {
  let questions = ''
  const rest = output.replace(question, (found) => {
    questions += found
    return ''
  })
  return { rest, questions }
}

/** What a terminal answers by itself, as opposed to what somebody types. */
const answers =
  // oxlint-disable-next-line no-control-regex
  /^(?:\x1b\[(?:[?>=][\d;]*c|\d+n|\?[\d;]*n|\??\d+;\d+R|\??\d+;\d\$y|[3-9];\d+;\d+t|\?\d+u)|\x1b\]\d+;[^\x07\x1b]*(?:\x07|\x1b\\)|\x1bP[^\x1b]*\x1b\\)+$/

export function isAnswer(input: string): boolean {
  return input.startsWith('\x1b') && answers.test(input)
}

const longestSequence = 4096
// oxlint-disable-next-line no-control-regex
const begunSequence = /\x1b(?:[ #%()*+]?|\[[0-?]*[ -/]*|[\]P^_X][^\x07\x1b]*\x1b?)$/

/** Where an escape sequence begins whose end has not come yet; else the length of the text. */
export function endOfWholeSequences(output: string): number {
  const start = Math.max(0, output.length - longestSequence)
  const begun = output.slice(start).search(begunSequence)
  return begun === -1 ? output.length : start + begun
}
