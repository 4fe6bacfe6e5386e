import { type DiffLineKind, readDiffLines } from '../../markdown/code/diff-lines'
import { opencodeClient } from '../../runtime/opencode/client'
import { readMessageParts, readSessionMessages } from '../../sync/sync-reads'
import { readFileDiff } from './diff-source'
import { findReviewFile, listTurnFiles, type RepositoryScope, type ReviewFile } from './review-files'

/** More than any file has that can be compared. */
const allLines = 1_000_000

type Request = {
  /** The message that ended the turn which changed the file. */
  answer: string
  path: string
  folder: string
  repository: string
  lists: Partial<Record<RepositoryScope, readonly ReviewFile[] | null>>
}

/** Where git lists the file for later changes alone: what the turn did to it is committed by now, staged or taken back. */
export async function findLaterChanges({ answer, path, folder, repository, lists }: Request): Promise<RepositoryScope[]> {
  const reading = readTurnPatch(answer, path, folder).catch(() => undefined)
  const isLater = async (scope: RepositoryScope) => {
    const file = findReviewFile(lists[scope], path, folder)
    if (!file) return false
    const request = { path: file.path, from: file.change?.from, contextLines: allLines }
    const [{ diff, isCut }, patch] = await Promise.all([readFileDiff(repository, scope, request), reading])
    return patch && !isCut ? !holdsChange(diff, patch) : false
  }
  // What can't be compared is shown all the same.
  const find = async (scope: RepositoryScope) => ((await isLater(scope).catch(() => false)) ? scope : [])
  return (await Promise.all([find('working'), find('staged')])).flat()
}

async function readTurnPatch(answer: string, path: string, folder: string): Promise<string | undefined> {
  const session = readMessageParts(answer)?.[0]?.sessionID
  const messages = session ? readSessionMessages(session) : []
  const end = messages.findIndex(({ id }) => id === answer)
  const prompt = messages.slice(0, Math.max(0, end)).findLast(({ role }) => role === 'user')
  if (!session || !prompt) return undefined
  const diffs = await opencodeClient.getSessionTurnDiff(session, prompt.id, folder)
  return findReviewFile(listTurnFiles(diffs, folder), path, folder)?.patch
}

/** `diff` names all lines of the file. Some of the change may have been written over since. */
export function holdsChange(diff: string, change: string): boolean {
  // OpenCode tells nothing of letters that are not UTF-8.
  const readLines = (text: string) => readDiffLines(change.includes('\uFFFD') ? text.replaceAll(/[^\0-\x7f]+/g, '\uFFFD') : text)
  const lines = readLines(diff)
  const changed = readLines(change).filter(({ kind }) => kind === 'added' || kind === 'removed')
  const countDone = (missing: DiffLineKind) => {
    const file = new Set(lines.flatMap(({ kind, text }) => (kind === missing || kind === 'header' ? [] : text.slice(1))))
    return changed.filter(({ kind, text }) => file.has(text.slice(1)) === (kind === 'added')).length
  }
  const [before, after] = [countDone('added'), countDone('removed')]
  // Lines that were only moved, or are there more than once, are in the file before and after.
  const here = new Set(lines.map(({ text }) => text))
  return after > before || changed.every(({ text }) => here.has(text))
}
