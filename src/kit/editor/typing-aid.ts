import { closesFence, type Fence, openingFence } from './highlighting/markdown-ranges'

export type TypingReplacement = { from: number; to: number; insert: string; selectionStart: number; selectionEnd: number }

const wrappingKeys = new Set(['`', '*', '_', '~'])

/** What a key does instead of typing itself: marks wrap a selection, and a new line goes on with a list, whose mark is not typed twice. */
export function composerTypingAid(text: string, key: string, start: number, end: number): TypingReplacement | null {
  if (key === 'Enter' || key === ' ') {
    const replacement = start !== end ? null : key === ' ' ? joinListMarks(text, start) : continueList(text, start)
    // In code such a mark may be anything, and one before the end of the block makes that go on.
    return replacement && !isInCode(text, start) ? replacement : null
  }
  if (start === end || !wrappingKeys.has(key)) return null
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

function isInCode(text: string, caret: number): boolean {
  let fence: Fence | null = null
  for (const line of text.slice(0, text.lastIndexOf('\n', caret - 1) + 1).split('\n')) {
    if (!fence) fence = openingFence(line)
    else if (closesFence(line, fence)) fence = null
  }
  return fence !== null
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
