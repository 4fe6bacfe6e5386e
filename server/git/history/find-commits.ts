import type { Checkout } from '../checkout'
import { askGit, tryAskGit } from '../run/run-git'

/** `inLines`: also in what the commits changed, which takes much longer. */
export type Wanted = { text?: string; inLines?: boolean; path?: string; line?: number }

/** `changes`: by hash, what a commit has made of the wanted line, as a patch. */
type Found = { hashes: string[]; changes?: ReadonlyMap<string, string> }

/** Changes are looked through only so far back: git has to compare all files of each commit for that. */
const comparedCommits = 5_000
/** In milliseconds. What was found until then is shown. */
const longestComparison = 45_000
/** Fewer letters are in nearly every change. */
const fewestLetters = 3

/** Those of the commits that are wanted, in the same order. `signal`: nobody waits for them any more. */
export async function findCommits({ root }: Checkout, hashes: string[], { text, inLines, path, line }: Wanted, signal: AbortSignal): Promise<Found> {
  if (path) {
    const changes = await findLineChanges(root, path, line ?? 1, signal)
    return { hashes: hashes.filter((hash) => changes.has(hash)), changes }
  }
  if (!text) return { hashes }
  const isHash = /^[\da-f]{4,}$/i.test(text)
  const answers = [findInMessages(root, hashes, text, signal), inLines && text.length >= fewestLetters ? findInLines(root, hashes, text, signal) : []]
  const found = new Set((await Promise.all(answers)).flat())
  return { hashes: hashes.filter((hash) => found.has(hash) || (isHash && hash.startsWith(text.toLowerCase()))) }
}

const listGiven = ['log', '--no-walk=unsorted', '--stdin', '--format=%H', '--fixed-strings']

/** Also in the names and addresses of the authors. */
async function findInMessages(root: string, hashes: string[], text: string, signal: AbortSignal): Promise<string[]> {
  const ask = (filter: string) => askGit(root, [...listGiven, '--regexp-ignore-case', `--${filter}=${text}`], { input: hashes.join('\n'), signal })
  return (await Promise.all([ask('grep'), ask('author')])).join('\n').split('\n')
}

async function findInLines(root: string, hashes: string[], text: string, signal: AbortSignal): Promise<string[]> {
  const options = { input: hashes.slice(0, comparedCommits).join('\n'), signal: AbortSignal.any([signal, AbortSignal.timeout(longestComparison)]) }
  return (await tryAskGit(root, [...listGiven, '--no-patch', `-S${text}`], options)).output.split('\n')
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
