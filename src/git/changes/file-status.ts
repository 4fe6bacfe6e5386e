/*
 * Turns git's status letter for a file into the letter, colour and label that stand for it. The
 * caller says whether the index or the working directory counts.
 */
import type { ChangedFile } from '../../contract/git'
import type { TranslationKey } from '../../i18n/translate'

export type FileStatus = { letter: string; color: string; label: TranslationKey }

const statuses: Record<string, FileStatus> = {
  A: { letter: 'A', color: 'text-success', label: 'gitView.changes.status.new' },
  M: { letter: 'M', color: 'text-warning', label: 'gitView.changes.status.modified' },
  D: { letter: 'D', color: 'text-error', label: 'gitView.changes.status.deleted' },
  R: { letter: 'R', color: 'text-info', label: 'gitView.changes.status.renamed' },
  C: { letter: 'C', color: 'text-info', label: 'gitView.changes.status.copied' },
  T: { letter: 'T', color: 'text-warning', label: 'gitView.changes.status.typeChanged' },
  U: { letter: '!', color: 'text-error', label: 'gitView.changes.status.conflict' },
}

/** What happened to a file, in the index or beyond it. */
export function describeFileStatus({ index, working_dir }: ChangedFile, isStaged: boolean): FileStatus {
  return fileStatusOf(isStaged ? index : working_dir)
}

/**
 * An untracked file, "?", looks like an added one. A letter that isn't in the table, a blank too,
 * is shown as modified, so there is an answer for any input.
 */
export function fileStatusOf(letter: string): FileStatus {
  return statuses[letter === '?' ? 'A' : letter] ?? statuses.M!
}
