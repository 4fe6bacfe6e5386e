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

/** The patches of many files, each by the names that it begins with. Null for a file that git tells in another way. */
export function splitPatches({ diff, isCut }: { diff: string; isCut: boolean }): (file: { path: string; from?: string }) => string | null {
  const patches = `\n${diff}`.split('\ndiff --').slice(1)
  // The end of the last patch is missing.
  if (isCut) patches.pop()
  const byNames = new Map(patches.map((patch) => [patch.slice(0, patch.indexOf('\n')), patch]))
  return ({ path, from = path }) => byNames.get(`git a/${from} b/${path}`) ?? null
}
