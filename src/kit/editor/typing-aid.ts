import { closesFence, type Fence, openingFence } from './highlighting/markdown-ranges'

export type TypingReplacement = { from: number; to: number; insert: string; selectionStart: number; selectionEnd: number }

const wrappingKeys = new Set(['`', '*', '_', '~'])
const listItem = /^\s*(?:[-*+]|\d{1,9}[.)])\s/

/** What a key does instead of typing itself: marks wrap a selection, and a new line goes on with a list, whose mark is not typed twice. */
export function composerTypingAid(text: string, key: string, start: number, end: number): TypingReplacement | null {
  if (key === 'Enter' || key === ' ') {
    const replacement = start !== end ? null : key === ' ' ? joinListMarks(text, start) : continueList(text, start)
    // In code such a mark may be anything, and one before the end of the block makes that go on.
    return replacement && !isInCode(text, start) ? replacement : null
  }
  if (!wrappingKeys.has(key)) return null
  if (start === end) return endBlock(text, key, start)
  const selected = text.slice(start, end)
  const isBlock = key === '`' && selected.trim().includes('\n')
  const opening = isBlock ? `${start === 0 || text[start - 1] === '\n' ? '' : '\n'}\`\`\`\n` : key
  const closing = isBlock ? `${selected.endsWith('\n') ? '' : '\n'}\`\`\`${end === text.length || text[end] === '\n' ? '' : '\n'}` : key
  return {
    from: start,
    to: end,
    insert: opening + selected + closing,
    selectionStart: start + opening.length,
    selectionEnd: end + opening.length,
  }
}

/** Whether a new line behind this text is indented like its last one. Words would become code by that, as those below a pasted stack trace. */
export function isIndentKept(text: string): boolean {
  if (isInCode(`${text}\n`, text.length + 1)) return true
  return listItem.test(text.split('\n').findLast((line) => /^\S/.test(line)) ?? '')
}

/** In code the editor indents each line like the one before. Indented further than its beginning, the end of a block may be none, and all that follows is code. */
function endBlock(text: string, key: string, caret: number): TypingReplacement | null {
  const from = text.lastIndexOf('\n', caret - 1) + 1
  const typed = text.slice(from, caret)
  const opening = typed.trimStart() === key + key ? findOpening(text, caret) : null
  if (!opening?.trimStart().startsWith(key)) return null
  const indent = opening.slice(0, opening.indexOf(key))
  if (typed.length - 2 <= indent.length) return null
  const insert = indent + key.repeat(3)
  return { from, to: caret, insert, selectionStart: from + insert.length, selectionEnd: from + insert.length }
}

const isInCode = (text: string, caret: number) => findOpening(text, caret) !== null

/** The line that begins the block of code in which the caret stands. */
function findOpening(text: string, caret: number): string | null {
  let opening: { line: string; fence: Fence } | null = null
  for (const line of text.slice(0, text.lastIndexOf('\n', caret - 1) + 1).split('\n')) {
    const fence = openingFence(line)
    if (!opening) opening = fence && { line, fence }
    else if (closesFence(line, opening.fence)) opening = null
  }
  return opening?.line ?? null
}

function continueList(text: string, caret: number): TypingReplacement | null {
  const lineStart = caret === 0 ? 0 : text.lastIndexOf('\n', caret - 1) + 1
  const [lead, indent, bullet, number, delimiter] = /^([ \t]*)(?:([-*+])|(\d{1,9})([.)])) +/.exec(text.slice(lineStart, caret)) ?? []
  if (lead === undefined) return null
  // An item that stayed empty ends the list.
  const isEmpty = lineStart + lead.length === caret && (caret === text.length || text[caret] === '\n')
  const from = isEmpty ? lineStart : caret
  const insert = isEmpty ? '' : `\n${indent}${bullet ?? `${Number(number) + 1}${delimiter}`} `
  return { from, to: caret, insert, selectionStart: from + insert.length, selectionEnd: from + insert.length }
}

/** Whoever types the mark of each item does so behind the one that the new line came with: one of them stays. */
function joinListMarks(text: string, caret: number): TypingReplacement | null {
  const lineBreak = text.lastIndexOf('\n', caret - 1)
  const given = lineBreak > 0 && continueList(text, lineBreak)?.insert
  if (!given || !text.startsWith(given, lineBreak)) return null
  const typed = text.slice(lineBreak + given.length, caret)
  // Some number each item "1."
  const itemBefore = text.slice(text.lastIndexOf('\n', lineBreak - 1) + 1, lineBreak).trimStart()
  if (!typed || (typed !== given.trim() && !itemBefore.startsWith(`${typed} `))) return null
  const from = lineBreak + given.trimEnd().length - given.trim().length
  const behind = from + typed.length + 1
  return { from, to: caret, insert: `${typed} `, selectionStart: behind, selectionEnd: behind }
}
