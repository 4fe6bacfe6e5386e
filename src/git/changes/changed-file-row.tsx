/*
 * Draws one changed file in a list, with its checkbox, name, counts of lines and status. The row
 * keeps no state of its own: clicks and keys either go to the caller, to view the file or open its
 * menu, or start staging, resolving or reverting directly. The checkbox and Space share one path,
 * and so do the revert button and the Delete key. What is offered depends on the group and on
 * whether the entry is a nested repository.
 */
import { memo, useRef, type KeyboardEvent } from 'react'
import type { ChangedFile } from '../../contract/git'
import { DiffCountsText } from '../../kit/diffs/diff-counts'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { Checkbox } from '../../ui/checkbox'
import { IconButton } from '../../ui/icon-button'
import { FileNameAndFolder } from '../../ui/text/file-name-and-folder'
import { useSideName } from '../merging/choose-side'
import { markResolved, revertFiles } from './change-files'
import { ChangeIcon } from './change-icon'
import type { FileMenuTarget } from './changed-file-menu'
import type { ChangesGroupId, ViewedFile } from './changes-rows'
import { describeFileStatus } from './file-status'
import { moveIndexPaths } from './index-queue'
import { StatusLetter } from './status-letter'

type ChangedFileRowProps = {
  directory: string
  /**
   * Just the active row can be reached with Tab; the controls of the others get a `tabIndex` of
   * -1.
   */
  isActive: boolean
  file: ChangedFile
  group: ChangesGroupId
  /**
   * Each level indents by 14 pixels after the first 8, so a depth of 2 begins at 36.
   */
  depth: number
  /**
   * In a tree the folder is left out beside the name.
   */
  isTree: boolean
  /** Changed lines, once they are counted. */
  added: number | undefined
  /**
   * The counts are drawn only when both numbers are there; 0 counts as a number.
   */
  removed: number | undefined
  /**
   * The row is memoised, so this and `onMenu` should keep their identity between renders. A new
   * function each time would draw all rows again.
   */
  onView: (viewed: ViewedFile) => void
  onMenu: (target: FileMenuTarget) => void
}

/** Enter shows the change, Space stages or unstages the file, Delete reverts it. */
export const ChangedFileRow = memo(function ChangedFileRow(props: ChangedFileRowProps) {
  const { directory, isActive, file, group, depth, isTree, added, removed, onView, onMenu } = props
  const { t } = useI18n()
  const { hasCoarsePointer } = useDeviceInfo()
  const { path, from, nested } = file
  const isStaged = group === 'staged'
  // The same file can be listed as staged and as not staged, with a different status in each.
  const status = describeFileStatus(file, isStaged)
  const tabIndex = isActive ? 0 : -1
  // Reverting takes back only what isn't staged, so staged files, conflicts and nested
  // repositories have neither the button nor the key.
  const canRevert = group === 'working' && !nested

  // Handed to the menu as its row, where the main button is looked up by `data-row-main` to give
  // the focus back.
  const frame = useRef<HTMLDivElement>(null)
  // Without an anchor the menu opens at the row itself. That is the case when `markResolved` calls
  // this because it needs the user to choose a side.
  const openMenu = (anchor?: Element) => {
    const row = frame.current
    if (row) onMenu({ file, group, row, anchor: anchor ?? row })
  }
  // A conflict isn't simply staged: marks that are left in the file are asked about first. A
  // nested repository has no checkbox, but Space still gets here, so it is held back here as well.
  const toggle = () => {
    if (group === 'conflicts') void markResolved(directory, file, openMenu)
    else if (nested !== 'repository') moveIndexPaths(directory, [path], isStaged ? 'unstage' : 'stage')
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === ' ') {
      // The focus goes on to the next file, which a held key would take along.
      if (!event.repeat) toggle()
    } else if ((event.key === 'Delete' || event.key === 'Backspace') && canRevert) void revertFiles(directory, [file])
    else return
    // Reached only by keys that belong to the row, including a Space that repeats. It keeps the
    // button from answering Space with a click, which would show the change. Enter has returned
    // before this, so its click still comes through.
    event.preventDefault()
  }
  const missingIn = useSideName(directory, file.missingIn)
  const actionLabel = group === 'conflicts' ? 'solvedAria' : isStaged ? 'unstageFileAria' : 'stageFileAria'
  // Used as the tooltip. Being a repository goes before having been renamed, and a plain file
  // shows its full path, of which a tree draws only the name.
  const described = nested === 'repository' ? t('gitView.changes.repository') : from ? t('gitView.changes.renamed', { path, from }) : path
  return (
    <div
      ref={frame}
      className="group/row flex h-full items-center gap-2 rounded-md pe-1.5 hover:bg-hover"
      style={{ paddingInlineStart: 8 + depth * 14 }}
    >
      {nested === 'repository' ? (
        <span className="size-3.5 shrink-0" />
      ) : (
        <Checkbox checked={isStaged} onChange={toggle} ariaLabel={t(`gitView.changes.${actionLabel}`, { path })} tabIndex={tabIndex} />
      )}
      <button
        type="button"
        data-row-main
        data-depth={depth}
        tabIndex={tabIndex}
        title={described}
        className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-sm text-start focus-visible:-outline-offset-2"
        onClick={() => onView({ path, group })}
        onKeyDown={onKeyDown}
      >
        <ChangeIcon path={path} nested={nested} />
        <FileNameAndFolder
          path={path}
          hasFolder={!isTree}
          nameClassName={status.letter === 'D' ? 'text-muted-foreground line-through' : ''}
        />
      </button>
      {file.missingIn && (
        <span className="max-w-1/2 shrink-0 truncate text-meta text-muted-foreground">
          {t('gitView.side.missing', { side: missingIn })}
        </span>
      )}
      {canRevert && (
        // The focus doesn't reach what isn't drawn.
        <span className="sr-only group-has-focus-visible/row:not-sr-only group-hover/row:not-sr-only pointer-coarse:hidden">
          <IconButton
            icon="arrow-go-back"
            label={t('gitView.changes.revertFileAria', { path })}
            hasTooltip={false}
            title={t('gitView.changes.revertFileConfirm')}
            tabIndex={tabIndex}
            className="size-6"
            onClick={() => void revertFiles(directory, [file])}
          />
        </span>
      )}
      {added !== undefined && removed !== undefined && (
        <span className="pointer-fine:group-has-focus-visible/row:hidden group-hover/row:hidden">
          <DiffCountsText added={added} removed={removed} />
        </span>
      )}
      {/* A finger may know of no other way to the menu. */}
      {(group === 'conflicts' || hasCoarsePointer) && (
        <IconButton
          icon="more-2"
          label={group === 'conflicts' ? t('gitView.side.choose', { path }) : t('sidebarFilesTree.actions.fileMenuTitle', { name: path })}
          hasTooltip={false}
          tabIndex={tabIndex}
          className="size-6"
          onClick={({ currentTarget }) => openMenu(currentTarget)}
        />
      )}
      <StatusLetter status={status} />
    </div>
  )
})
