import { expressionOf } from '../../lib/word-expression'

/** `hunk`: the part of the file's diff, counted from 1, that is staged or discarded with the line. */
export type FoundLine = { path: string; side: 'deletions' | 'additions'; lineNumber: number; hunk: number }

/** The lines of a patch that hold the words, in capitals or not. */
export function findLines(path: string, patch: string, query: string): FoundLine[] {
  const words = new RegExp(expressionOf(query), 'iu')
  const found: FoundLine[] = []
  let [oldLine, newLine, hunk] = [0, 0, 0]
  for (const line of patch.split('\n')) {
    const header = /^@@ -(\d+)(?:,\d+)? \+(\d+)/.exec(line)
    if (header) {
      ;[oldLine, newLine, hunk] = [Number(header[1]), Number(header[2]), hunk + 1]
      continue
    }
    // Git says other things between the lines of a file, and after them.
    if (hunk === 0 || !/^[ +-]/.test(line)) continue
    const isDeletion = line.startsWith('-')
    if (words.test(line.slice(1))) {
      found.push({ path, side: isDeletion ? 'deletions' : 'additions', lineNumber: isDeletion ? oldLine : newLine, hunk })
    }
    if (!isDeletion) newLine += 1
    if (!line.startsWith('+')) oldLine += 1
  }
  return found
}

/**
 * Where in its file the search goes on when the line is found no more. `former`: what was found there with it. `left`: how many lines are
 * found there now.
 */
export function findNextPlace(former: readonly FoundLine[], line: FoundLine, left: number): number {
  const inHunk = former.filter(({ hunk }) => hunk === line.hunk)
  // Whoever stages the line takes all of its hunk away, but whoever changes the file may take this one alone.
  const last = former.length - left < inHunk.length ? line : inHunk.at(-1)!
  return Math.max(0, left - (former.length - 1 - former.indexOf(last)))
}

/** Where the search stands in a list: at a match, or, when that `hasGone`, behind the one before it. */
export type SearchPlace = { lines: readonly FoundLine[]; index: number; hasGone: boolean }

/** The same place in the next list. To be asked for each one: what has gone from one list says nothing of the place in a later one. */
export function followPlace({ lines: former, index, hasGone }: SearchPlace, lines: readonly FoundLine[]): SearchPlace {
  const line = former[index]
  if (!line) return { lines, index, hasGone }
  const inFile = (list: readonly FoundLine[]) => list.filter(({ path }) => path === line.path)
  const onSide = (list: readonly FoundLine[]) => inFile(list).filter(({ side }) => side === line.side)
  const [before, now] = [onSide(former), onSide(lines)]
  // Whoever writes in the file moves the line.
  const current = now.length < before.length ? now.find(({ lineNumber }) => lineNumber === line.lineNumber) : now[before.indexOf(line)]
  if (current) return { lines, index: lines.indexOf(current), hasGone }
  // Its hunk or the whole file has been staged, for instance: what stood behind that is next.
  const first = lines.findIndex(({ path }) => path === line.path)
  const earlier = new Set(former.slice(0, index).map(({ path }) => path))
  const next =
    first < 0 ? lines.findLastIndex(({ path }) => earlier.has(path)) + 1 : first + findNextPlace(inFile(former), line, inFile(lines).length)
  return { lines, index: next - 1, hasGone: true }
}

/** The patches of many files, each by the names that it begins with. Null for a file that git tells in another way. */
export function splitPatches({ diff, isCut }: { diff: string; isCut: boolean }): (file: { path: string; from?: string }) => string | null {
  const patches = `\n${diff}`.split('\ndiff --').slice(1)
  // The end of the last patch is missing.
  if (isCut) patches.pop()
  const byNames = new Map(patches.map((patch) => [patch.slice(0, patch.indexOf('\n')), patch]))
  return ({ path, from = path }) => byNames.get(`git a/${from} b/${path}`) ?? null
}
