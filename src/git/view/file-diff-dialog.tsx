/*
 * Shows the diff of one changed file in a dialog, with a checkbox to stage it and ways to move on
 * to its neighbours. The owner holds which file is viewed: moving calls `onView`, and the new
 * `viewed` comes back as a prop. The file is looked up in the current status on each render, while
 * the order for moving is fixed at the start. `FileDiff` fetches the diff on its own and repeats
 * that for as long as it is mounted.
 */
import { useEffect, useState, type KeyboardEvent, type ReactNode } from 'react'
import { DiffCountsText } from '../../chat/tools/diffs/diff-counts'
import { ToolDiffBlock } from '../../chat/tools/diffs/tool-diff-block'
import type { ChangedFile, ChangedLines, GitStatus } from '../../contract/git'
import type { GitDiff } from '../../contract/git-changes'
import { useI18n } from '../../i18n/i18n-provider'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { keepIfSame } from '../../sync/same-content'
import { Checkbox } from '../../ui/checkbox'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { IconButton } from '../../ui/icon-button'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { Placeholder } from '../../ui/placeholder'
import { FileNameAndFolder } from '../../ui/text/file-name-and-folder'
import { getGitDiff } from '../api/changes-api'
import { editChangedFile, markResolved } from '../changes/change-files'
import { groupChanges, type ViewedFile } from '../changes/changes-rows'
import { moveIndexPaths } from '../changes/index-queue'

type FileDiffDialogProps = {
  directory: string
  status: GitStatus
  changedLines: ChangedLines | undefined
  viewed: ViewedFile
  onView: (viewed: ViewedFile) => void
  onClose: () => void
}

/** The change of one file. The arrow keys to the sides go through the whole list. */
export function FileDiffDialog({ directory, status, changedLines, viewed, onView, onClose }: FileDiffDialogProps) {
  const { t } = useI18n()
  const panelDirectory = useChatDirectory() ?? directory
  // One flat list over the groups. The group is kept because path and group together tell entries
  // apart.
  const entries = groupChanges(status.files).flatMap(({ id, files }) => files.map((file) => ({ file, group: id })))
  // Prefers the same group, then takes the path in any group. A file viewed as staged is still
  // found once it was unstaged and is listed elsewhere, so the dialog doesn't go empty.
  const find = ({ path, group }: ViewedFile) => {
    return entries.find((entry) => entry.file.path === path && entry.group === group) ?? entries.find(({ file }) => file.path === path)
  }
  const entry = find(viewed)
  // Whoever stages one file after the other goes on in the order of the beginning.
  const [order] = useState(() => entries.map(({ file: { path }, group }): ViewedFile => ({ path, group })))
  const index = order.findIndex(({ path, group }) => path === viewed.path && group === viewed.group)
  // `find` serves as the test here, so files without changes by now are skipped. From `c` in the
  // order `a`, `b`, `c`, with `b` committed meanwhile, this leads to `a`.
  const previous = order.slice(0, index).findLast(find)
  const next = order.slice(index + 1).find(find)
  // Passes on the entry as it is in `order`, even if the file has changed its group since. That
  // way `index` can find it again.
  const go = (to: ViewedFile | undefined) => to && onView(to)
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'ArrowLeft') go(previous)
    else if (event.key === 'ArrowRight') go(next)
    else return
    // Keeps the arrows from also scrolling the diff sideways, even at an end of the list, where
    // `go` does nothing.
    event.preventDefault()
  }
  const isStaged = entry?.group === 'staged'
  // Closes after `editChangedFile` is through, so the dialog stays if that fails.
  const edit = async () => {
    await editChangedFile(directory, panelDirectory, { path: viewed.path, from: entry?.file.from, staged: isStaged })
    onClose()
  }
  // The counts are kept apart for staged and working changes, as one path can have both.
  const lines = entry && changedLines?.[isStaged ? 'staged' : 'working'][viewed.path]
  const toggle = () => {
    if (!entry) return
    // A conflict is marked as resolved rather than simply staged. In either case `viewed` stays as
    // it is, and `find` picks up the new group from the next status.
    if (entry.group === 'conflicts') void markResolved(directory, entry.file)
    else moveIndexPaths(directory, [viewed.path], isStaged ? 'unstage' : 'stage')
  }
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="h-[85dvh] max-w-4xl gap-0 overflow-hidden p-0" onKeyDown={onKeyDown}>
        <header className="mv-touch-buttons flex h-13 shrink-0 items-center gap-2 border-b ps-4 pe-12">
          {entry && (
            <Checkbox
              checked={isStaged}
              onChange={toggle}
              disabled={entry.file.nested === 'repository'}
              ariaLabel={t(isStaged ? 'gitView.changes.unstageFileAria' : 'gitView.changes.stageFileAria', { path: viewed.path })}
            />
          )}
          <DialogTitle className="min-w-0 px-0 text-ui" title={viewed.path}><FileNameAndFolder path={viewed.path} /></DialogTitle>
          {lines && <span className="max-sm:hidden"><DiffCountsText added={lines.insertions} removed={lines.deletions} /></span>}
          <span className="ms-auto flex shrink-0 items-center sm:gap-2">
            {entry && !entry.file.nested && entry.file.working_dir !== 'D' && <IconButton icon="file-edit" label={t('gitView.diff.editFile')} onClick={() => void edit()} />}
            <IconButton icon="arrow-left-s" label={t('gitView.diff.previous')} disabled={!previous} onClick={() => go(previous)} />
            <IconButton icon="arrow-right-s" label={t('gitView.diff.next')} disabled={!next} onClick={() => go(next)} />
          </span>
        </header>
        <ScrollableOverlay outerClassName="min-h-0 flex-1" preventOverscroll tabIndex={0} aria-label={viewed.path}>
          {entry
            ? <FileDiff key={`${entry.group} ${viewed.path}`} directory={directory} file={entry.file} isStaged={isStaged} />
            : <Note>{t('gitView.diff.empty')}</Note>}
        </ScrollableOverlay>
      </DialogContent>
    </Dialog>
  )
}

/** An agent or an editor may go on writing in the file. */
const lookingAgain = 2_000

/**
 * A failure is kept in the same state as a diff, so each replaces the other: the next successful
 * read clears the message.
 */
type Answer = GitDiff | { failure: string }
type FileDiffProps = { directory: string; file: ChangedFile; isStaged: boolean }

/**
 * The dialog gives it a key of group and path, so another file starts with the placeholder and
 * never shows the diff of the one before.
 */
function FileDiff({ directory, file, isStaged }: FileDiffProps) {
  const { t } = useI18n()
  const [answer, setAnswer] = useState<Answer | null>(null)
  const { path, from } = file
  useEffect(() => {
    // A request under way can't be called back by the cleanup. This flag drops its answer and
    // keeps it from setting another timer.
    let isOver = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const read = async () => {
      const ask = () => getGitDiff(directory, { path, from, staged: isStaged }).catch((error: Error): Answer => ({ failure: error.message }))
      // While the window is hidden nothing is asked, but the timer goes on, so reading resumes
      // within about two seconds of coming back.
      const next = document.hidden ? null : await ask()
      if (isOver) return
      // `read` belongs to the render that started the effect and would see an old `answer`. The
      // function form gets the latest one to compare with.
      if (next) setAnswer((known) => keepIfSame(known ?? undefined, next))
      // Set after the answer is in, so a slow read is never overtaken by the next one.
      timer = setTimeout(() => void read(), lookingAgain)
    }
    void read()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [directory, path, from, isStaged])
  if (!answer) return <Placeholder isBusy className="h-auto" />
  if ('failure' in answer) return <Note>{t('gitView.diff.failed')}: {answer.failure}</Note>
  // Hunks begin with `@@` at the start of a line. A diff without any, such as a mere change of
  // mode, has a header but no lines to show.
  if (!/^@@/m.test(answer.diff)) return <Note>{t('gitView.diff.empty')}</Note>
  return (
    <>
      <ToolDiffBlock diff={answer.diff} filePath={path} />
      {answer.isCut && <Note>{t('gitView.diff.cut')}</Note>}
    </>
  )
}

function Note({ children }: { children: ReactNode }) {
  return <p className="p-6 text-center text-muted-foreground">{children}</p>
}
