/*
 * Shows what lies behind one commit: the rest of its message and a list of its files, each of
 * which opens to its diff. Details are read when the list is mounted, a diff only once its row is
 * open and neither its kind nor its size speaks against it. Each reading has its own spinner and
 * its own way to try again, so a failed diff leaves the list standing.
 */
import { useCallback, useState } from 'react'
import { DiffCountsText } from '../../kit/diffs/diff-counts'
import { ToolDiffBlock } from '../../kit/diffs/tool-diff-block'
import { useRead } from '../../kit/use-read'
import type { CommitFile } from '../../contract/git-history'
import { useI18n } from '../../i18n/i18n-provider'
import { FileIcon } from '../../ui/icons/file-icon'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { FailureLine } from '../../ui/load-failure'
import { Spinner } from '../../ui/spinner'
import { FileNameAndFolder } from '../../ui/text/file-name-and-folder'
import { fileStatusOf } from '../changes/file-status'
import { StatusLetter } from '../changes/status-letter'
import { getCommitDetails, getCommitDiff } from './history-api'

/** A commit can hold a hundred thousand. */
const shownAtOnce = 200
/**
 * In changed lines, added and removed together: 2,000 are drawn at once, 2,001 wait for a click.
 */
const longestDiff = 2_000
const note = 'block w-full p-3 text-center text-muted-foreground'

/** The rest of the message, and the files that a commit changed. */
export function CommitFiles({ directory, hash }: { directory: string; hash: string }) {
  const { t } = useI18n()
  // The function stays the same until the folder or the commit changes, so a mere redraw hands
  // `useRead` nothing new.
  const { value: details, failure, isReading, again } = useRead(useCallback(() => getCommitDetails(directory, hash), [directory, hash]))
  // Grows by one step with each click. Of 450 files 200 show first, then 400, and the link offers
  // 200 and then 50 more.
  const [count, setCount] = useState(shownAtOnce)
  // During another try the old failure is passed over, so that the spinner can show instead.
  if (failure !== null && !isReading) {
    return (
      <FailureLine className="py-1" onTryAgain={again}>
        {failure}
      </FailureLine>
    )
  }
  if (!details) {
    return (
      <p role="status" className="flex items-center gap-2 py-1 text-muted-foreground">
        <Spinner />
        {t('gitView.history.loadingFiles')}
      </p>
    )
  }
  const { message, files, isEndOfClone } = details
  // Everything after the first line: "Fix\n\nWhy" leaves "Why". Without a line break `indexOf`
  // answers -1 and this would be the last character, so the body is only drawn when the message
  // has one.
  const body = message.slice(message.indexOf('\n')).trim()
  return (
    <>
      {message.includes('\n') && (
        <p className="max-h-60 overflow-y-auto py-1 wrap-anywhere whitespace-pre-wrap text-muted-foreground select-text">
          <bdi>{body}</bdi>
        </p>
      )}
      {isEndOfClone && <p className="py-1 text-muted-foreground">{t('gitView.history.endOfClone')}</p>}
      {files.length === 0 && <p className="py-1 text-muted-foreground">{t('gitView.history.noFiles')}</p>}
      <ul>
        {files.slice(0, count).map((file) => (
          <FileRow key={file.path} directory={directory} hash={hash} file={file} />
        ))}
      </ul>
      {files.length > count && (
        <LinkButton isAlone className="py-1" onClick={() => setCount(count + shownAtOnce)}>
          {t('gitView.history.moreFiles', { count: Math.min(shownAtOnce, files.length - count) })}
        </LinkButton>
      )}
    </>
  )
}

type FileProps = { directory: string; hash: string; file: CommitFile }

/**
 * The diff is mounted only while the row is open. Closing it drops the diff and the wish to draw a
 * large one, so both start over at the next opening.
 */
function FileRow({ directory, hash, file }: FileProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const { path, from, change, insertions, deletions, isBinary } = file
  return (
    <li>
      <button
        type="button"
        aria-expanded={isOpen}
        title={from ? `${from} → ${path}` : path}
        className="flex h-7 w-full items-center gap-2 rounded-md px-1.5 text-start hover:bg-hover pointer-coarse:h-touch"
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="shrink-0 text-muted-foreground" />
        <FileIcon filePath={path} className="size-4 shrink-0" />
        <span className="min-w-0 flex-1">
          <FileNameAndFolder path={path} />
        </span>
        {isBinary && <span className="text-meta text-muted-foreground">{t('gitView.history.binary')}</span>}
        <DiffCountsText added={insertions} removed={deletions} />
        <StatusLetter status={fileStatusOf(change)} />
      </button>
      {isOpen && (
        <div className="mb-2 max-h-100 overflow-y-auto rounded-md border">
          <FileDiff {...{ directory, hash, file }} />
        </div>
      )}
    </li>
  )
}

function FileDiff({ directory, hash, file }: FileProps) {
  const { t } = useI18n()
  const { from, insertions, deletions, isBinary } = file
  const lines = insertions + deletions
  const [isForced, setForced] = useState(false)
  // Binary is checked before the line count: a binary file without counted lines would otherwise
  // pass for an empty or merely renamed one.
  if (isBinary) return <p className={note}>{t('gitView.history.binaryNoDiff')}</p>
  // No changed lines but an earlier path means that the file was only renamed.
  if (lines === 0) return <p className={note}>{from ? t('gitView.history.renamedNoDiff', { path: from }) : t('gitView.diff.empty')}</p>
  if (lines <= longestDiff || isForced) return <ReadDiff {...{ directory, hash, file }} />
  return (
    <p className={note}>
      {t('gitView.history.largeDiffTitle', { count: lines })}{' '}
      <LinkButton onClick={() => setForced(true)}>{t('gitView.history.renderDiffAnyway')}</LinkButton>
    </p>
  )
}

/**
 * A component of its own, because a hook can't be called conditionally: inside `FileDiff` it would
 * also read the diffs that are held back.
 */
function ReadDiff({ directory, hash, file }: FileProps) {
  const { t } = useI18n()
  const { value: diff, isReading, again } = useRead(useCallback(() => getCommitDiff(directory, hash, file), [directory, hash, file]))
  // Checked before the missing diff, so that neither the first reading nor another try shows as a
  // failure.
  if (isReading) return <Spinner className="m-3" />
  if (!diff) {
    return (
      <FailureLine className="p-3" onTryAgain={again}>
        {t('gitView.history.diffError')}
      </FailureLine>
    )
  }
  return (
    <>
      <ToolDiffBlock diff={diff.diff} filePath={file.path} />
      {diff.isCut && <p className={note}>{t('gitView.diff.cut')}</p>}
    </>
  )
}
