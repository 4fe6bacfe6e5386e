import type { ThemeRegistration } from 'shiki/core'
import { HighlightResultCache } from './highlight-cache'
import { type HighlightAnswer, longestIncrementalCode, type TokenRun } from './highlight-protocol'
import { type HighlightedLines, joinHighlightedHtml } from './highlighted-lines'
import { askHighlightWorker, isThemeSent, type NewHighlightRequest } from './highlight-worker-link'
import { digestKey, digestText } from '../text-digest'

// Highlighted code for everybody who shows code. An answer of null means: show it plain. Languages are given in lower case;
// one that nobody knows is highlighted as plain text. The markup takes its colours from `markdownSyntaxVariables`.

type CachedAnswer = Extract<HighlightAnswer, { type: 'highlight' | 'highlightLines' | 'highlightTokens' }>
type CachedRequest = Extract<NewHighlightRequest, { type: CachedAnswer['type'] }>

/** `failed`: a worker hung on it, so it is never offered to one again. */
const results = new HighlightResultCache<CachedAnswer | { type: 'failed' }>({ maxEntries: 2_000, maxBytes: 48 * 1024 * 1024 })
const inFlight = new Map<string, Promise<CachedAnswer | null>>()

// ---- requests

/**
 * The whole code as one `pre` with a `span` of class `line` for each line. Code that still grows is `transient`: the
 * worker goes on where it stopped, and the result isn't kept.
 */
export async function requestHighlight(code: string, lang: string, { transient = false } = {}): Promise<string | null> {
  const key = keyOf('highlight', lang, code)
  const known = results.get(key)
  if (known) return known.type === 'highlight' ? known.html : null
  const recent = recentTransients.find((result) => result.key === key)
  if (recent && !transient) keep(key, { type: 'highlight', id: 0, html: recent.html })
  if (recent) return recent.html
  if (transient) return highlightTransiently(key, code, lang)
  const answer = await shareRequest(key, { type: 'highlight', code, lang })
  return answer?.type === 'highlight' ? answer.html : null
}

/** What `requestHighlight` would answer without asking the worker. */
export function peekHighlight(code: string, lang: string): string | null {
  const known = results.get(keyOf('highlight', lang, code))
  return known?.type === 'highlight' ? known.html : null
}

/** The markup of each line. */
export async function requestHighlightLines(code: string, lang: string): Promise<string[] | null> {
  const known = peekHighlightLines(code, lang)
  if (known.cached) return known.lines
  const answer = await shareRequest(keyOf('highlightLines', lang, code), { type: 'highlightLines', code, lang })
  return answer?.type === 'highlightLines' ? answer.lines : null
}

/** What `requestHighlightLines` would answer without asking the worker; `cached` with no lines means that it failed before. */
export function peekHighlightLines(code: string, lang: string): { cached: boolean; lines: string[] | null } {
  const known = results.get(keyOf('highlightLines', lang, code))
  return { cached: known !== undefined, lines: known?.type === 'highlightLines' ? known.lines : null }
}

/** The colours of each line in a theme of its own. The theme's record goes to the worker once for each name. */
export async function requestHighlightTokens(
  code: string,
  lang: string,
  themeName: string,
  theme: ThemeRegistration,
): Promise<TokenRun[][] | null> {
  const key = keyOf('highlightTokens', lang, code, themeName)
  const known = results.get(key)
  if (known) return known.type === 'highlightTokens' ? known.lines : null
  const request = { type: 'highlightTokens', code, lang, themeName } as const
  const answer = await shareRequest(key, isThemeSent(themeName) ? request : { ...request, theme })
  return answer?.type === 'highlightTokens' ? answer.lines : null
}

/** Calls for the same thing that overlap share one request. */
function shareRequest(key: string, request: CachedRequest): Promise<CachedAnswer | null> {
  const running = inFlight.get(key)
  if (running) return running
  const started = askAndKeep(key, request).finally(() => inFlight.delete(key))
  inFlight.set(key, started)
  return started
}

async function askAndKeep(key: string, request: CachedRequest): Promise<CachedAnswer | null> {
  const outcome = await askHighlightWorker(request).outcome
  if (outcome.status === 'timeout') rememberHung(key)
  if (outcome.status !== 'ok') return null
  const { answer } = outcome
  if (answer.type !== request.type) return null
  keep(key, answer)
  return answer
}

/** The code itself would be copied into every key. */
function keyOf(kind: CachedAnswer['type'], lang: string, code: string, themeName = ''): string {
  return [kind, digestKey(digestText(code)), lang, themeName].join('\0')
}

function keep(key: string, answer: CachedAnswer): void {
  results.set(key, answer, (key.length + sizeOf(answer)) * 2)
}

function rememberHung(key: string): void {
  results.set(key, { type: 'failed' }, key.length * 2)
}

/** In characters. A run of a token weighs about as much as forty. */
function sizeOf(answer: CachedAnswer): number {
  if (answer.type === 'highlight') return answer.html.length
  if (answer.type === 'highlightLines') return answer.lines.reduce((size, line) => size + line.length, 0)
  return answer.lines.reduce((size, line) => size + line.length * 40, 0)
}

// ---- code that grows

/** The last results for growing code, newest first: when it stops growing, they are its final ones. */
let recentTransients: { key: string; html: string }[] = []
const mostTransients = 8

async function highlightTransiently(key: string, code: string, lang: string): Promise<string | null> {
  const html = await highlightGrowingCode(key, code, lang)
  if (html !== null) {
    recentTransients = [{ key, html }, ...recentTransients.filter((result) => result.key !== key)].slice(0, mostTransients)
  }
  return html
}

async function highlightGrowingCode(key: string, code: string, lang: string): Promise<string | null> {
  if (code.length <= longestIncrementalCode) {
    const result = await requestHighlightFrom(key, code, lang)
    if (result.status === 'ok') return result.html
    if (result.status === 'failed') return null
  }
  const outcome = await askHighlightWorker({ type: 'highlight', code, lang }).outcome
  if (outcome.status === 'timeout') rememberHung(key)
  return outcome.status === 'ok' && outcome.answer.type === 'highlight' ? outcome.answer.html : null
}

/** The last result for a text that grows: its complete lines never change again. */
type Lineage = HighlightedLines & {
  number: number
  /** The request that this result came from. */
  seq: number
  lang: string
  code: string
}

let lineages: Lineage[] = []
let lastLineage = 0
const mostLineages = 8

export type GrownHighlight = { status: 'ok'; html: string } | { status: 'mismatch' } | { status: 'failed' }

/** Asks only for the lines after those that an earlier result already has. `key` is remembered when the worker hangs on it. */
async function requestHighlightFrom(key: string, code: string, lang: string): Promise<GrownHighlight> {
  const base = findBase(code, lang)
  const shared = base ? base.lines.length - 1 : 0
  const { id, outcome: pending } = askHighlightWorker({ type: 'highlightFrom', code, lang, fromLine: shared })
  const outcome = await pending
  if (outcome.status === 'timeout') rememberHung(key)
  if (outcome.status !== 'ok' || outcome.answer.type !== 'highlightFrom') return { status: 'failed' }

  const { fromLine, open, close, lines: added } = outcome.answer
  const isExpected = fromLine === shared && fromLine + added.length === countLines(code)
  if (!isExpected || (base && (base.open !== open || base.close !== close))) return { status: 'mismatch' }
  const lines = base ? [...base.lines.slice(0, shared), ...added] : added
  remember({ number: base?.number ?? (lastLineage += 1), seq: id, lang, code, open, close, lines })
  return { status: 'ok', html: joinHighlightedHtml({ open, lines, close }) }
}

/** Of the earlier results whose complete lines all stand at the start of the code, the longest. */
function findBase(code: string, lang: string): Lineage | undefined {
  return lineages
    .filter((lineage) => lineage.lang === lang && code.startsWith(completeLines(lineage.code)))
    .reduce<Lineage | undefined>((best, lineage) => (best && best.lines.length >= lineage.lines.length ? best : lineage), undefined)
}

function completeLines(code: string): string {
  return code.slice(0, code.lastIndexOf('\n') + 1)
}

function remember(lineage: Lineage): void {
  const known = lineages.find(({ number }) => number === lineage.number)
  if (known && known.seq > lineage.seq) return
  lineages = [lineage, ...lineages.filter((other) => other !== known)].slice(0, mostLineages)
}

function countLines(code: string): number {
  let count = 1
  for (let index = code.indexOf('\n'); index >= 0; index = code.indexOf('\n', index + 1)) count += 1
  return count
}
