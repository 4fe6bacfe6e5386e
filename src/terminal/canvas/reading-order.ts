import type { TerminalCell, TerminalRow } from '../core/terminal-records'

// Programs send Hebrew and Arabic as they are written, and cells keep that order. People read them from right to left.

const letter = '[\\u05be\\u05d0-\\u05f4\\u061b-\\u065f\\u066e-\\u06ef\\u06fa-\\u08ff\\ufb1d-\\ufdff\\ufe70-\\ufefc]'
const digit = '[\\d\\u0660-\\u0669\\u06f0-\\u06f9]'
const anyLetter = new RegExp(letter)
/** Stands for the second cell of a wide character. */
const half = '\u200b'
const symbol = `[\\u2600-\\u27bf\\ud83c-\\ud83e]${half}?`
/** Two blanks stand between columns. What paths and commands are made with keeps their parts in order. */
const between = `${digit}| (?! )|[!"'#,.:?%٪٫٬،_–—…“”„-]|(?<=${digit})/(?=${digit})|${symbol}`
const sentences = new RegExp(`${letter}(?:(?:${letter}|${between}|[()«»])*${letter})?`, 'g')
const closing = new RegExp(`^(?:${between})*[)»]`)
/** And whatever else is read from left to right within a sentence. */
const numbers = new RegExp(`#?${digit}+(?:[.,:/٫٬-]${digit}+)*[%٪]?|${symbol}`, 'g')

export function hasRightToLeftLetters(text: string): boolean {
  return anyLetter.test(text)
}

/** Whether a letter joins the others of its word, as in Arabic and unlike in Hebrew. Numbers run from left to right there, too. */
export function isJoining(text: string): boolean {
  return /[\u0620-\u065f\u066e-\u06ef\u06fa-\u08ff\ufb50-\ufefc]/.test(text)
}

/** The cell that is seen in each column. Null where each is in its own: in nearly all rows. */
export function readingOrder({ cells, text }: TerminalRow): number[] | null {
  if (!hasRightToLeftLetters(text)) return null
  const order = [...cells.keys()]
  const turn = (start: number, { length }: string) => order.splice(start, length, ...order.slice(start, start + length).reverse())
  const line = cells.map((cell) => (cell.wide ? half : cell.text.charAt(0) || ' ')).join('')
  for (const { 0: found, index } of line.matchAll(sentences)) {
    const isOpen = /[(«][^)»]*$/.test(found)
    const sentence = found + ((isOpen && closing.exec(line.slice(index + found.length))?.[0]) || '')
    for (const number of sentence.matchAll(numbers)) turn(index + number.index, number[0])
    turn(index, sentence)
  }
  return order
}

/** Whether the next character is seen on the left of this one. */
export function runsLeft(order: readonly number[], column: number): boolean {
  const from = order[column]!
  return order[column - 1] === from + 1 || order[column + 1] === from - 1
}

/** What opens to the right where it was written opens to the left in a sentence that runs there. */
export function inReadingOrder(cells: readonly TerminalCell[], order: readonly number[]): TerminalCell[] {
  return order.map((from, column) => {
    const cell = cells[from]!
    const turned = from === column && !runsLeft(order, column) ? undefined : { '(': ')', ')': '(', '«': '»', '»': '«' }[cell.text]
    return turned ? { ...cell, text: turned } : cell
  })
}
