import type { GitStatus } from '../../contract/git'
import { isSameContent } from '../../sync/same-content'

/**
 * Whether two readings differ in nothing but files that are neither staged nor in conflict. There may be thousands of those, and
 * only the list of the changes shows them.
 */
export function hasSameIndex(one: GitStatus, other: GitStatus): boolean {
  return one === other || isSameContent(withoutWorkingFiles(one), withoutWorkingFiles(other))
}

function withoutWorkingFiles({ files, linesVersion: _linesVersion, ...rest }: GitStatus) {
  const inIndex = files.filter(({ index }) => index !== ' ' && index !== '?')
  // A pull minds them.
  return { ...rest, files: inIndex, hasChanged: inIndex.length > 0 || files.some(({ index }) => index === ' ') }
}
