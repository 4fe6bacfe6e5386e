/*
 * Shows the change of one file in a dialog, where the reader can stage it, open it for editing and
 * step to its neighbours. Which file is viewed belongs to the parent, which hears of every step
 * through `onView` and of the end through `onClose`. Each render looks that file up in the current
 * `status`, and the entry found decides the checkbox, the counts and the side of the diff below.
 * Only the order for stepping is kept from the beginning.
 */
import { useCallback, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { DiffCountsText } from '../../kit/diffs/diff-counts'
import { useRead } from '../../kit/use-read'
import type { ChangedFile } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { DiffScrollerProvider } from '../diff/diff-scroller'
import { useDiffTexts } from '../diff/diff-texts'
import { RepositoryFileDiff } from './file-diff'
import { NestedRepositoryChanges } from './nested-repository-changes'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { useUIStore } from '../../shell/ui-store'
import { Checkbox } from '../../ui/checkbox'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { IconButton } from '../../ui/icon-button'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { FileNameAndFolder } from '../../ui/text/file-name-and-folder'
import { editChangedFile, findChangedFile } from '../../git/changes/change-files'
import type { FileDiffDialogProps } from '../../git/view/file-diff-dialogs'
import { groupChanges, type ViewedFile } from '../../git/changes/changes-rows'
import { describeFileStatus } from '../../git/changes/file-status'
import { moveIndexPaths } from '../../git/changes/index-queue'

/** The change of one file. The arrow keys to the sides go through the whole list. */
export function FileDiffDialog({ directory, status, changedLines, viewed, onView, onClose }: FileDiffDialogProps) {
  const { t, direction } = useI18n()
  const hidesWhitespace = useUIStore((state) => state.diffHideWhitespace)
  const panelDirectory = useChatDirectory() ?? directory
  const entries = groupChanges(status.files).flatMap(({ id, files }) => files.map((file) => ({ file, group: id })))
  const find = ({ path, group }: ViewedFile) => {
    // The exact group comes first, then the path in whichever group has it. So a file viewed as
    // staged is still found after it was unstaged, though `viewed` names the old group.
    return entries.find((entry) => entry.file.path === path && entry.group === group) ?? entries.find(({ file }) => file.path === path)
  }
  // Undefined once the file has left the status: the dialog stays open with a note, without
  // checkbox and edit button.
  const entry = find(viewed)
  // Whoever stages one file after the other goes on in the order of the beginning. Conflicts are solved elsewhere.
  const [order] = useState(() =>
    entries.flatMap(({ file: { path }, group }): ViewedFile[] => (group === 'conflicts' ? [] : [{ path, group }])),
  )
  // Compared with `viewed` and not with `entry`, so staging the file doesn't move its place in the
  // order.
  const index = order.findIndex(({ path, group }) => path === viewed.path && group === viewed.group)
  // `find` serves as the test here, which skips files that have left the status. With a, b, c and
  // d in the order, d viewed and c gone, this is b.
  const previous = order.slice(0, index).findLast(find)
  const next = order.slice(index + 1).find(find)
  const go = (to: ViewedFile | undefined) => to && onView(to)
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
    // Read from right to left, the keys swap: there the left arrow goes to the next file. At
    // either end `go` gets undefined and does nothing.
    go((event.key === 'ArrowRight') === (direction === 'ltr') ? next : previous)
    event.preventDefault()
  }
  // False for a conflict and for a missing entry too, which then count as the working side.
  const isStaged = entry?.group === 'staged'
  const edit = async () => {
    // The dialog closes only after this has resolved. If it rejects, the dialog stays.
    await editChangedFile(directory, panelDirectory, { path: viewed.path, from: entry?.file.from, staged: isStaged })
    onClose()
  }
  const lines = entry && changedLines?.[isStaged ? 'staged' : 'working'][viewed.path]
  const toggle = () => {
    // No state is set here: the checkbox turns when a new `status` has the file in another group.
    moveIndexPaths(directory, [viewed.path], isStaged ? 'unstage' : 'stage')
  }
  // The key of the diff holds group and path. Staging the file or stepping to another therefore
  // mounts a new diff, and nothing that was read or unfolded for the old one carries over.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="h-[85dvh] max-w-4xl gap-0 overflow-hidden p-0" onKeyDown={onKeyDown}>
        <header className="mv-touch-buttons flex min-h-13 shrink-0 items-center gap-x-2 border-b py-1.5 ps-4 pe-12 max-sm:flex-wrap">
          {entry && (
            <Checkbox
              checked={isStaged}
              onChange={toggle}
              // It may have come into conflict since this was opened, and then somebody has to choose a side.
              disabled={entry.file.nested === 'repository' || entry.group === 'conflicts'}
              ariaLabel={t(isStaged ? 'gitView.changes.unstageFileAria' : 'gitView.changes.stageFileAria', { path: viewed.path })}
            />
          )}
          <DialogTitle className="min-w-0 px-0 text-ui max-sm:flex-[1_1_50%] max-sm:leading-10" title={viewed.path}>
            <FileNameAndFolder path={viewed.path} />
          </DialogTitle>
          {lines && (
            <span className="shrink-0 max-sm:hidden">
              <DiffCountsText added={lines.insertions} removed={lines.deletions} />
            </span>
          )}
          <span className="ms-auto flex items-center justify-end max-sm:flex-wrap sm:gap-2">
            {entry && !entry.file.nested && entry.file.working_dir !== 'D' && (
              <IconButton icon="file-edit" label={t('gitView.diff.editFile')} onClick={() => void edit()} />
            )}
            <IconButton
              icon="space"
              label={t('diffView.actions.hideWhitespace')}
              aria-pressed={hidesWhitespace}
              className="aria-pressed:bg-active"
              onClick={() => useUIStore.getState().setDiffHideWhitespace(!hidesWhitespace)}
            />
            <IconButton icon="arrow-left-s" label={t('gitView.diff.previous')} disabled={!previous} onClick={() => go(previous)} />
            <IconButton icon="arrow-right-s" label={t('gitView.diff.next')} disabled={!next} onClick={() => go(next)} />
          </span>
        </header>
        {entry ? (
          <FileDiff key={`${entry.group} ${viewed.path}`} {...{ directory, lines, isStaged }} file={entry.file} />
        ) : (
          <Note>{t('gitView.diff.empty')}</Note>
        )}
      </DialogContent>
    </Dialog>
  )
}

type FileDiffProps = {
  directory: string
  file: ChangedFile
  /**
   * Undefined while the counts aren't known. The diff then counts as 0 lines and is read at once,
   * whereas 300 insertions and 250 deletions make 550, above the limit of 500, and wait for a
   * press.
   */
  lines: { insertions: number; deletions: number } | undefined
  isStaged: boolean
}

/** As in a review: its parts can be staged one by one. */
function FileDiff({ directory, file: change, lines, isStaged }: FileDiffProps) {
  const scroller = useRef<HTMLDivElement>(null)
  const { path, index, working_dir: working } = change
  // Each side has its own letter. A file changed in the index and then removed from the folder has
  // M and D: its staged diff is no deletion, its working diff is one.
  const file = { path, change, lines, status: describeFileStatus(change, isStaged), isDeleted: (isStaged ? index : working) === 'D' }
  useDiffTexts()
  const isNested = change.nested === 'repository'
  // Hooks can't depend on a condition, so this runs for every file, though only a nested
  // repository uses the place. Until that is known, its list stays empty.
  const { value: place } = useRead(useCallback(() => findChangedFile(directory, path), [directory, path]))
  // The provider and the scrolling area share one ref, through which the diff inside reaches the
  // element that scrolls. `isSeen` is constant because no other file competes for the screen here.
  return (
    <DiffScrollerProvider element={scroller}>
      <ScrollableOverlay
        ref={scroller}
        outerClassName="min-h-0 flex-1"
        className="bg-background [overflow-anchor:none]"
        preventOverscroll
        observeMutations={false}
        tabIndex={0}
        aria-label={path}
      >
        <div data-review-list>
          {isNested ? (
            place && <NestedRepositoryChanges directory={place} isSplit={false} isVisible />
          ) : (
            <RepositoryFileDiff {...{ directory, file }} source={isStaged ? 'staged' : 'working'} isSeen isSplit={false} canChange />
          )}
        </div>
      </ScrollableOverlay>
    </DiffScrollerProvider>
  )
}

function Note({ children }: { children: ReactNode }) {
  return <p className="p-6 text-center text-muted-foreground">{children}</p>
}
