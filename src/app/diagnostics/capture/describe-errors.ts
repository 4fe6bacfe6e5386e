/*
 * Turns errors and error events into short `key=value` strings for diagnostics. A message gets
 * through only if it equals a vetted one or fits a template that replaces its variable places;
 * otherwise it is dropped in whole. Stacks and file names shrink to an asset's name, line and
 * column. Caught errors and uncaught events share these helpers and differ in how a missing type
 * or place shows: left out for the former, named as unavailable or unverified for the latter.
 */
import { parseUrl } from '../../../lib/parse-url'

// Errors in words that hold nothing private: their messages may quote whatever somebody has written.

const longestMessage = 256

const vettedMessages = new Set([
  'Failed to fetch',
  'Load failed',
  'NetworkError when attempting to fetch resource.',
  'network error',
  'signal timed out',
  'The operation timed out.',
  'The operation was aborted.',
  'The user aborted a request.',
  'signal is aborted without reason',
  'Unexpected end of JSON input',
  'Maximum call stack size exceeded',
  'Invalid array length',
  'Invalid string length',
  'Script error.',
  'Runtime changed',
  'ResizeObserver loop completed with undelivered notifications.',
  'ResizeObserver loop limit exceeded',
  'Converting circular structure to JSON',
])

/** Whole messages in which only the named places differ. */
const templates: readonly [pattern: RegExp, shown: string][] = [
  [
    /^Cannot (read|set) properties of (null|undefined) \((reading|setting) (['"])[^'"\n\r]{1,80}\4\)$/,
    'Cannot $1 properties of $2 ($3 [property])',
  ],
  [/^[\w.$#()[\]]{1,80} is not (a function|defined|iterable|a constructor)$/, '[name] is not $1'],
  [/^[\w.$]{1,80} is not (a function|an object|iterable) \((?:evaluating|near) .{1,120}\)$/, '[name] is not $1'],
  [/^Cannot access '[\w$]{1,80}' before initialization$/, 'Cannot access [name] before initialization'],
  [/^Minified React error #(\d{1,4});.*$/s, 'React error #$1'],
  [/^(?:Failed to fetch|error loading) dynamically imported module: .*$/, 'Failed to fetch a file of the application'],
  [/^Importing a module script failed\.?$/, 'Failed to fetch a file of the application'],
]

export function safeErrorMessage(error: unknown, fallback?: string): string | undefined {
  try {
    // `fallback` counts only where `error` is no Error. An Error whose own message is refused does
    // not fall back to it.
    const message = error instanceof Error ? error.message : fallback
    if (!message || message.length > longestMessage) return undefined
    if (vettedMessages.has(message)) return message
    // No pattern has the `g` or `y` flag, so `test` keeps no position between calls and the shared
    // list can be used again and again.
    const template = templates.find(([pattern]) => pattern.test(message))
    // The pair spreads into pattern and replacement: `a.b is not a function` comes out as `[name]
    // is not a function`.
    return template && message.replace(...template)
  } catch {
    return undefined
  }
}

/** The name of a kind of error, as programs name them. */
export function isErrorName(name: unknown): name is string {
  return typeof name === 'string' && /^[A-Za-z]{0,50}(Error|Exception|Failure)$/.test(name)
}

function safeErrorType(error: unknown): string | undefined {
  try {
    return error instanceof Error && isErrorName(error.name) ? error.name : undefined
  } catch {
    return undefined
  }
}

function quoted(message: string | undefined): string | undefined {
  return message && `message="${message}"`
}

/**
 * Undefined, false and empty parts vanish. If nothing is left the answer is undefined, not an
 * empty string.
 */
const join = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(' ') || undefined

/** Type, message and place of an error that somebody caught, as far as they are harmless. */
export function describeError(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined
  const type = safeErrorType(error)
  return join(type && `type=${type}`, quoted(safeErrorMessage(error)), findThrower(error))
}

/** The first place in the application's own files. */
function findThrower({ stack = '' }: Error): string | undefined {
  // `/assets/chat.js:12:345` gives the file, 12 and 345. Without a match the file is empty and
  // both numbers become NaN, which `describeAsset` answers with undefined.
  const [, file = '', line, column] = /(\/assets\/[\w.-]{1,120}):(\d+):(\d+)/.exec(stack) ?? []
  return describeAsset(file, Number(line), Number(column))
}

function describeAsset(path: string, line: number, column: number): string | undefined {
  // The name ends at the first dot, so `/assets/chat.worker.js` gives `chat`. A path that doesn't
  // end in `.js` gives undefined.
  const name = /^\/assets\/([\w-]{1,120})(?:\.[\w.-]{1,120})?\.js$/.exec(path)?.[1]
  // Zero, NaN and fractions are no place: the line or column is then left out while the asset is
  // still named.
  const isPlace = (value: number) => Number.isInteger(value) && value >= 1 && value <= 10_000_000
  // The page's own entry is named otherwise than all chunks.
  return (
    name && join(`asset=${name.replace(/^main-.{8,12}$/, 'main')}`, isPlace(line) && `line=${line}`, isPlace(column) && `column=${column}`)
  )
}

type UncaughtError = Pick<ErrorEvent, 'error' | 'message' | 'filename' | 'lineno' | 'colno'>

export function describeUncaughtError({ error, message, filename, lineno, colno }: UncaughtError, pageUrl: string): string {
  const place = () => {
    if (!filename) return 'location=unavailable'
    const [file, page] = [URL.canParse(filename, pageUrl) ? new URL(filename, pageUrl) : null, parseUrl(pageUrl)]
    // If the page's address yields no protocol the first comparison is already false, so
    // `page.host` is read only when there is a page.
    const isOwn = file !== null && file.protocol === page?.protocol && file.host === page.host
    return (isOwn && describeAsset(file.pathname, lineno, colno)) || 'location=unverified'
  }
  // The type part is present in every case, so `join` can't answer undefined here; the `!` relies
  // on that.
  return join(`type=${safeErrorType(error) ?? 'unavailable'}`, quoted(safeErrorMessage(error, message)), place())!
}
