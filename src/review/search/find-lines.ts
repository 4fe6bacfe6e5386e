export type FoundLine = { path: string; side: 'deletions' | 'additions'; lineNumber: number }

/** The lines of a patch that hold the words, in capitals or not. */
export function findLines(path: string, patch: string, query: string): FoundLine[] {
  const wanted = query.toLowerCase()
  const found: FoundLine[] = []
  let [oldLine, newLine, isInHunk] = [0, 0, false]
  for (const line of patch.split('\n')) {
    const header = /^@@ -(\d+)(?:,\d+)? \+(\d+)/.exec(line)
    if (header) {
      [oldLine, newLine, isInHunk] = [Number(header[1]), Number(header[2]), true]
      continue
    }
    if (!isInHunk || line.startsWith('\\')) continue
    const isDeletion = line.startsWith('-')
    if (line.toLowerCase().includes(wanted, 1)) {
      found.push({ path, side: isDeletion ? 'deletions' : 'additions', lineNumber: isDeletion ? oldLine : newLine })
    }
    if (!isDeletion) newLine += 1
    if (!line.startsWith('+')) oldLine += 1
  }
  return found
}
