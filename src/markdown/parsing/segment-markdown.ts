import { Lexer } from 'marked'
import { createMarkdownParser } from './markdown-parser'
import { digestText, extendDigest, type TextDigest } from '../text-digest'

// Cuts a text into its top-level blocks. Each is rendered by itself, so that an answer that grows changes only at its end.

/** A fenced code block whose closing line has not come. */
export type OpenFence = { char: string; size: number; lines: number }

export type MarkdownSegment = {
  /** Where its text lies in the whole one; `end` is the first character behind it. */
  start: number
  end: number
  fence?: OpenFence
  /** Of its text without the line breaks behind it; that of an open fence has them and grows with it. */
  fingerprint: TextDigest
}

export type MarkdownSegmentation =
  | { text: string; kind: 'whole'; plainText: boolean }
  | { text: string; kind: 'blocks'; segments: readonly MarkdownSegment[] }

/** How many characters were read to find blocks: a growing answer must not be read from its beginning each time. */
export const segmentationCounters = { lexedChars: 0 }

const blockRules = createMarkdownParser().defaults

/**
 * `earlier` are the blocks before `start`. Null: read from there, the text can't be cut, and only a look at all of it will tell.
 * A text is one block when its parts need each other: a link may be defined anywhere.
 */
export function segmentMarkdown(
  text: string,
  start = 0,
  earlier: readonly MarkdownSegment[] = [],
): MarkdownSegmentation | null {
  const whole = (plainText: boolean): MarkdownSegmentation | null => (start === 0 ? { text, kind: 'whole', plainText } : null)
  const lexer = new Lexer(blockRules)
  try {
    segmentationCounters.lexedChars += text.length - start
    lexer.blockTokens(text.slice(start), lexer.tokens)
  } catch {
    return whole(true)
  }
  if (Object.keys(lexer.tokens.links).length > 0) return whole(false)

  const segments = [...earlier]
  let offset = start
  let isCode = false
  for (const { type, raw } of lexer.tokens) {
    const end = offset + raw.length
    if (type !== 'space') {
      segments.push({ start: offset, end, fingerprint: digestText(raw.replace(/\n+$/, '')) })
      isCode = type === 'code'
    }
    offset = end
  }
  if (offset !== text.length || segments.length === 0) return whole(false)

  const last = segments.at(-1)
  const block = last && isCode && last.end === text.length ? text.slice(last.start) : ''
  const fence = findOpenFence(block)
  if (last && fence) segments[segments.length - 1] = { ...last, fence, fingerprint: digestText(block) }
  return { text, kind: 'blocks', segments }
}

/** `text` begins with the text of `previous`. Null: it must be cut from scratch. */
export function extendSegmentation(previous: MarkdownSegmentation, text: string): MarkdownSegmentation | null {
  if (previous.kind === 'whole') return null
  const { segments } = previous
  const last = segments.at(-1)
  const tailStart = previous.text.lastIndexOf('\n') + 1
  if (last?.fence && tailStart > last.start && !closesFence(text.slice(tailStart), last.fence)) {
    return { text, kind: 'blocks', segments: [...segments.slice(0, -1), growFence(last, last.fence, text)] }
  }
  const kept = segments.slice(0, Math.max(0, segments.length - 2))
  return segmentMarkdown(text, segments[kept.length]?.start ?? 0, kept)
}

function growFence(segment: MarkdownSegment, fence: OpenFence, text: string): MarkdownSegment {
  const addition = text.slice(segment.end)
  return {
    start: segment.start,
    end: text.length,
    fence: { ...fence, lines: fence.lines + countLineBreaks(addition) },
    fingerprint: extendDigest(segment.fingerprint, addition),
  }
}

function findOpenFence(block: string): OpenFence | null {
  const [opening, marks = ''] = /^ {0,3}(`{3,}|~{3,})[^\n]*/.exec(block) ?? []
  if (!opening) return null
  const fence = { char: marks.charAt(0), size: marks.length, lines: countLineBreaks(block) }
  return closesFence(block.slice(opening.length), fence) ? null : fence
}

function closesFence(text: string, { char, size }: OpenFence): boolean {
  return new RegExp(`^ {0,3}\\${char}{${size},}[ \\t]*$`, 'm').test(text)
}

function countLineBreaks(text: string): number {
  let count = 0
  for (let index = text.indexOf('\n'); index !== -1; index = text.indexOf('\n', index + 1)) count += 1
  return count
}
