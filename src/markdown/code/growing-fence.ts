import { escapeHtml } from '../parsing/escape-html'
import { nameLanguage } from './highlight-code-blocks'
import { longestIncrementalCode } from './highlight-protocol'
import { askHighlightWorker } from './highlight-worker-link'
import type { FencePatch } from '../parsing/open-fence'
import { sanitizeMarkdownHtml } from '../parsing/sanitize'

// A code block that is being written. Its lines are kept one by one, those before the last for good: however long it gets, an
// update asks for, cleans and paints only what has come since. Nothing here joins all lines unless somebody needs them.

export type FencedCode = { language: string; code: string }

export type PaintedCode = {
  readonly html: string
  /** How the block that was painted under an earlier id becomes this one, or null when that isn't known. */
  patchFrom(earlierId: string): FencePatch | null
}

type GrowingCode = {
  language: string
  /** The complete lines of the code: the text, and the markup of each. They never change again. */
  code: string
  lines: string[]
  open: string
  close: string
  /** The code gets no more colours: it is too long, or the highlighter failed on it. */
  isHopeless: boolean
  /** What stood in the page under an id: how many lines, and how many of them were complete. */
  paints: Map<string, { complete: number; lines: number }>
}

/** The one painted last comes first. */
let growing: GrowingCode[] = []
const mostGrowing = 6
const mostPaints = 8

/** Null for any other block, and for an indented fence: the parser knows what to take off its lines. */
export function readFence(block: string): FencedCode | null {
  const [opening, marks = '', info = ''] = /^(`{3,}(?=[^`\n]*(?:\n|$))|~{3,})([^\n]*)\n?/.exec(block) ?? []
  if (!opening) return null
  const closing = new RegExp(`(^|\\n) {0,3}\\${marks[0]}{${marks.length},}[ \\t]*\\n*$`)
  const end = block.lastIndexOf('\n', block.trimEnd().length - 1)
  const isClosed = end >= opening.length - 1 && closing.test(block.slice(Math.max(0, end)))
  const code = block.slice(opening.length, isClosed ? end + 1 : undefined)
  return { language: /^\S*/.exec(info.trim())?.[0].toLowerCase() || 'text', code }
}

/** Whether most of this code was painted while it was written. */
export function wasGrowing({ language, code }: FencedCode): boolean {
  return growing.some((state) => state.language === language && state.code.length * 2 > code.length && code.startsWith(state.code))
}

/** In colours, or null when there are none to be had. */
export async function highlightGrowingCode(fence: FencedCode, id: string): Promise<PaintedCode | null> {
  const { language, code } = fence
  const state = findGrowing(fence)
  if (state.isHopeless || code.length > longestIncrementalCode) return null
  const fromLine = state.lines.length
  const expected = countLines(code.slice(state.code.length))
  const outcome = await askHighlightWorker({ type: 'highlightFrom', code, lang: language, fromLine }).outcome
  const answer = outcome.status === 'ok' && outcome.answer.type === 'highlightFrom' ? outcome.answer : null
  const added = answer?.fromLine === fromLine ? cleanLines(answer.lines) : null
  if (!answer || added?.length !== expected) {
    state.isHopeless = true
    return null
  }
  // The same text may be shown twice, and the other view was quicker.
  if (!code.startsWith(state.code)) return null
  const open = nameLanguage(answer.open, language)
  if (open !== state.open) state.paints.clear()
  Object.assign(state, { open, close: answer.close })
  return paint(state, code, added.slice(state.lines.length - fromLine), id)
}

/** Without waiting. What has no colours yet is plain; `forGood` says that none will come. */
export function continueGrowingCode(fence: FencedCode, id: string, forGood: boolean): PaintedCode {
  const state = findGrowing(fence)
  state.isHopeless ||= forGood
  const added = fence.code
    .slice(state.code.length)
    .split('\n')
    .map((line) => `<span class="line">${escapeHtml(line)}</span>`)
  return paint(state, forGood ? fence.code : state.code, added, id)
}

function findGrowing({ language, code }: FencedCode): GrowingCode {
  const known = growing
    .filter((candidate) => candidate.language === language && code.startsWith(candidate.code))
    .reduce<GrowingCode | null>((best, candidate) => (best && best.code.length >= candidate.code.length ? best : candidate), null)
  const found = known ?? beginGrowing(language)
  growing = [found, ...growing.filter((other) => other !== found)].slice(0, mostGrowing)
  return found
}

function beginGrowing(language: string): GrowingCode {
  const open = nameLanguage('<pre class="shiki"><code>', language)
  return { language, code: '', lines: [], open, close: '</code></pre>', isHopeless: false, paints: new Map() }
}

/** Keeps the lines that `code` has completed, and notes what will stand in the page. */
function paint(state: GrowingCode, code: string, added: readonly string[], id: string): PaintedCode {
  const before = state.lines.length
  const completeCode = code.slice(0, code.lastIndexOf('\n') + 1)
  if (completeCode.length > state.code.length) {
    state.lines.push(...added.slice(0, -1))
    state.code = completeCode
  }
  const { lines, open, close, paints } = state
  const complete = lines.length
  const rest = added.slice(complete - before)
  const linesFrom = (start: number) => [...lines.slice(start, complete), ...rest].join('\n')
  paints.delete(id)
  paints.set(id, { complete, lines: complete + rest.length })
  if (paints.size > mostPaints) paints.delete(paints.keys().next().value ?? id)
  let html: string | undefined
  return {
    get html() {
      return (html ??= open + linesFrom(0) + close)
    },
    patchFrom(earlierId) {
      const earlier = paints.get(earlierId)
      if (!earlier || earlier.complete > complete) return null
      return { expectLines: earlier.lines, keepLines: earlier.complete, html: linesFrom(earlier.complete) }
    },
  }
}

function cleanLines(lines: readonly string[]): string[] | null {
  const clean = sanitizeMarkdownHtml(lines.join('\n')).split('\n')
  return clean.length === lines.length && clean.every((line) => line.startsWith('<span class="line"')) ? clean : null
}

function countLines(code: string): number {
  return code.split('\n').length
}
