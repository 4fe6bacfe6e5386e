import type { Checkout } from '../checkout'
import { askGit, tryAskGit } from '../run/run-git'

/** `inLines`: also in what the commits changed, which takes much longer. */
export type Wanted = { text?: string; inLines?: boolean; path?: string; line?: number }

type Found = {
  hashes: string[]
  /** By hash, what a commit has made of the wanted line, as a patch. */
  changes?: ReadonlyMap<string, string>
  /** Those that are not among the given ones. */
  elsewhere?: ReadonlySet<string>
  /** In so many of the commits, the newest ones, changes were looked through. Left out: in all. */
  comparedCount?: number
}

/** In milliseconds. Git has to compare all files of each commit. What was found until then is shown. */
const longestComparison = 45_000
/** Between two looks at the clock. The first ones are few: in a huge repository even they take long. */
const comparedAtOnce = 1_000
const comparedAtFirst = 50
/** Fewer letters are in nearly every change. */
const fewestLetters = 3
/** As short as git writes hashes. Anything shorter may be a word, and other branches have too many commits that begin so. */
const shortHash = 7

/** Those of the commits that are wanted, in the same order. A hash is found wherever it lies. `signal`: nobody waits for them any more. */
export async function findCommits({ root }: Checkout, hashes: string[], { text, inLines, path, line }: Wanted, signal: AbortSignal): Promise<Found> {
  if (path) {
    const changes = await findLineChanges(root, path, line ?? 1, signal)
    return { hashes: hashes.filter((hash) => changes.has(hash)), changes }
  }
  if (!text) return { hashes }
  const [named, told, compared] = await Promise.all([
    findByHash(root, text, signal),
    findInMessages(root, hashes, text, signal),
    inLines && text.length >= fewestLetters ? findInLines(root, hashes, text, signal) : { found: [], comparedCount: undefined },
  ])
  const found = new Set([...named, ...told, ...compared.found])
  const listed = hashes.filter((hash) => found.has(hash))
  const known = new Set(listed)
  const elsewhere = new Set(text.length < shortHash ? [] : named.filter((hash) => !known.has(hash)))
  return { hashes: [...elsewhere, ...listed], elsewhere, comparedCount: compared.comparedCount }
}

/** Also on another branch, or on none since a reset or a rebase. */
async function findByHash(root: string, text: string, signal: AbortSignal): Promise<string[]> {
  if (!/^[\da-f]{4,64}$/i.test(text)) return []
  const objects = (await tryAskGit(root, ['rev-parse', `--disambiguate=${text.toLowerCase()}`], { signal })).output.split('\n').filter(Boolean)
  if (objects.length === 0) return []
  const kinds = await askGit(root, ['cat-file', '--batch-check=%(objecttype) %(objectname)'], { input: objects.join('\n'), signal })
  return [...kinds.matchAll(/^commit (.+)$/gm)].map(([, hash = '']) => hash)
}

const listGiven = ['log', '--no-walk=unsorted', '--stdin', '--format=%H', '--fixed-strings']

/** Also in the names and addresses of the authors. */
async function findInMessages(root: string, hashes: string[], text: string, signal: AbortSignal): Promise<string[]> {
  const ask = (filter: string) => askGit(root, [...listGiven, '--regexp-ignore-case', `--${filter}=${text}`], { input: hashes.join('\n'), signal })
  return (await Promise.all([ask('grep'), ask('author')])).join('\n').split('\n')
}

async function findInLines(root: string, hashes: string[], text: string, signal: AbortSignal): Promise<{ found: string[]; comparedCount?: number }> {
  const options = { signal: AbortSignal.any([signal, AbortSignal.timeout(longestComparison)]) }
  const found: string[] = []
  for (let begin = 0, end = comparedAtFirst; begin < hashes.length; [begin, end] = [end, end + Math.min(end, comparedAtOnce)]) {
    const input = hashes.slice(begin, end).join('\n')
    found.push(...(await tryAskGit(root, [...listGiven, '--no-patch', `-S${text}`], { ...options, input })).output.split('\n'))
    if (options.signal.aborted) return { found, comparedCount: begin }
  }
  return { found }
}

/** Of all that have changed this line of the file on the disk. One that isn't committed yet has none, nor has line 0, which isn't there. */
async function findLineChanges(root: string, path: string, line: number, signal: AbortSignal): Promise<Map<string, string>> {
  if (line === 0) return new Map()
  const { output } = await tryAskGit(root, ['blame', '--porcelain', '-L', `${line},${line}`, '--', path], { signal })
  const [, hash, formerLine] = /^([\da-f]{40,}) (\d+)/.exec(output) ?? []
  const [, formerPath] = /^filename (.+)$/m.exec(output) ?? []
  if (!hash || !formerPath || /^0+$/.test(hash)) return new Map()
  const changes = await askGit(root, ['log', '--format=%x00%H', `-L${formerLine},${formerLine}:${formerPath}`, hash], { signal })
  return new Map(changes.split('\0').slice(1).map((text) => {
    const end = text.indexOf('\n')
    return [text.slice(0, end), text.slice(end).replace(/^\n+|\n+$/g, '')]
  }))
}
