/*
 * Draws the changed files as a tree of folders in which only the rows near the view exist. Files
 * are flattened into rows by their shown path, leaving out what closed folders contain, and a
 * virtualizer places those rows. The selection belongs to the caller: a click, or focus moving
 * within the list, reports a path through `onSelect`, and the new `selectedPath` comes back to
 * open folders and scroll. `inTreeOrder` flattens in the same way, so a caller can step through
 * files in the order of the tree.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { useEffect, useMemo, useRef, useState } from 'react'
import { DiffCountsText } from '../kit/diffs/diff-counts'
import { ChangeIcon } from '../git/changes/change-icon'
import { flattenChangesTree } from '../git/changes/changes-tree'
import { StatusLetter } from '../git/changes/status-letter'
import { useI18n } from '../i18n/i18n-provider'
import { toggleSetMember } from '../lib/collections'
import { revealHiddenCharacters } from '../lib/hidden-characters'
import { changedFileBasename } from '../lib/paths'
import { useDeviceInfo } from '../runtime/platform'
import { Icon } from '../ui/icons/icon'
import { moveThroughRows } from '../ui/row-keys'
import { ScrollableOverlay } from '../ui/scrolling/scroll-area'
import { FileName } from '../ui/text/file-name'
import { CommentCount } from './comments/comment-count'
import { shownPathOf, type ReviewFile } from './files/review-files'

type ChangedFilesTreeProps = {
  files: readonly ReviewFile[]
  /** Whose changes they are. */
  directory: string
  /**
   * The `path` of a file, not its shown path; `onSelect` reports the same kind.
   */
  selectedPath: string | undefined
  onSelect: (path: string) => void
}

/** All changed files beside the one that is read. */
export function ChangedFilesTree({ files, directory, selectedPath, onSelect }: ChangedFilesTreeProps) {
  const { t } = useI18n()
  // Rows are given exactly this height, so the virtualizer's estimate is right without measuring.
  const rowHeight = useDeviceInfo().hasCoarsePointer ? 44 : 28
  // Holds the closed folders rather than the open ones, so folders that turn up later start open.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set())
  const rows = useMemo(() => {
    return flattenChangesTree(
      files.map((file) => ({ path: shownPathOf(file), file })),
      closed,
    )
  }, [files, closed])
  const [revealed, setRevealed] = useState(selectedPath)
  // State is set while drawing, so React draws again before anything shows. `revealed` ends the
  // loop and makes this happen once per selection: a folder closed afterwards stays closed, even
  // around the selected file, until another file is selected.
  if (revealed !== selectedPath) {
    setRevealed(selectedPath)
    const selected = files.find(({ path }) => path === selectedPath)
    // Folders come from shown paths, so the selected file's `path` must be translated before the
    // two are compared.
    const shown = selected && shownPathOf(selected)
    if (shown && [...closed].some((folder) => shown.startsWith(folder)))
      setClosed(new Set([...closed].filter((folder) => !shown.startsWith(folder))))
  }

  const scroller = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- its answers are only read while drawing
  const list = useVirtualizer({ count: rows.length, getScrollElement: () => scroller.current, estimateSize: () => rowHeight, overscan: 12 })
  // -1 when nothing is selected, or when the file lies in a folder that was closed after it was
  // selected.
  const selectedRow = rows.findIndex((row) => row.kind === 'file' && row.file.file.path === selectedPath)
  useEffect(() => {
    // Folders around a new selection were opened while drawing, so its row already has an index
    // when this runs.
    if (selectedRow >= 0) list.scrollToIndex(selectedRow)
    // oxlint-disable-next-line react/exhaustive-deps -- a list that only grows is left where it is
  }, [selectedPath])

  // The inner element is as high as all rows together, which gives the scrollbar its true length.
  // The rows are placed in it by their `start`.
  return (
    <ScrollableOverlay ref={scroller} disableHorizontal preventOverscroll outerClassName="h-full" className="p-1.5">
      <div
        role="list"
        aria-label={t('diffView.section.files')}
        className="relative"
        style={{ height: list.getTotalSize() }}
        onKeyDown={moveThroughRows}
      >
        {list.getVirtualItems().map(({ index, start }) => {
          // The virtualizer counts up to `rows.length`, so the row exists.
          const row = rows[index]!
          // In pixels: a row at depth 2 starts at 6 + 2 * 14 = 34.
          const style = { paddingInlineStart: 6 + row.depth * 14 }
          const shared = 'flex h-full w-full items-center gap-1.5 rounded-md pe-1.5 text-start'
          // The slash in a folder's key keeps it apart from a file of the same path, as when a
          // deleted file `lib` gives way to `lib/a.ts`. Size and position are stated because a
          // screen reader can't count rows that aren't drawn.
          return (
            <div
              key={row.kind === 'directory' ? `${row.path}/` : row.file.path}
              role="listitem"
              aria-setsize={rows.length}
              aria-posinset={index + 1}
              className="absolute inset-x-0"
              style={{ height: rowHeight, top: start }}
            >
              {row.kind === 'directory' ? (
                <button
                  type="button"
                  data-row-main
                  data-depth={row.depth}
                  aria-expanded={row.isOpen}
                  aria-label={t(row.isOpen ? 'gitView.changes.collapseDirectoryAria' : 'gitView.changes.expandDirectoryAria', {
                    path: row.path,
                  })}
                  title={row.path}
                  className={`${shared} text-muted-foreground hover:bg-hover`}
                  style={style}
                  onClick={() => setClosed((folders) => toggleSetMember(folders, row.path))}
                >
                  <Icon name={row.isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="shrink-0" />
                  <bdi className="truncate">{revealHiddenCharacters(row.label)}</bdi>
                </button>
              ) : (
                <FileRow
                  file={row.file.file}
                  directory={directory}
                  depth={row.depth}
                  isSelected={row.file.file.path === selectedPath}
                  className={shared}
                  style={style}
                  onSelect={onSelect}
                />
              )}
            </div>
          )
        })}
      </div>
    </ScrollableOverlay>
  )
}

type FileRowProps = {
  file: ReviewFile
  directory: string
  depth: number
  isSelected: boolean
  className: string
  style: object
  onSelect: (path: string) => void
}

/**
 * `path` identifies the file for `onSelect`, while the title, icon and name use the shown path.
 */
function FileRow({ file, directory, depth, isSelected, className, style, onSelect }: FileRowProps) {
  const { path, status, lines, isDeleted } = file
  const shown = shownPathOf(file)
  // Focus selects only when it comes from another row. On entering the list from outside,
  // `relatedTarget` isn't in it or is null, so tabbing in leaves the selection as it is.
  return (
    <button
      type="button"
      data-row-main
      data-depth={depth}
      aria-current={isSelected || undefined}
      title={shown}
      className={`${className} ${isSelected ? 'bg-selection text-selection-foreground' : 'hover:bg-hover'}`}
      style={style}
      onClick={() => onSelect(path)}
      // Up and down lead from change to change.
      onFocus={({ currentTarget, relatedTarget }) =>
        void (currentTarget.closest('[role="list"]')?.contains(relatedTarget) && onSelect(path))
      }
    >
      <ChangeIcon path={shown} nested={file.change?.nested} />
      <FileName name={changedFileBasename(shown)} className={`min-w-0 flex-1 ${isDeleted ? 'line-through' : ''}`} />
      <CommentCount file={file} folder={directory} />
      {lines && <DiffCountsText added={lines.insertions} removed={lines.deletions} />}
      <StatusLetter status={status} />
    </button>
  )
}

/** As they stand below one another when every folder is open. */
export function inTreeOrder(files: readonly ReviewFile[]): ReviewFile[] {
  // The same flattening as in the tree, with no folder closed, so no file is left out.
  const rows = flattenChangesTree(
    files.map((file) => ({ path: shownPathOf(file), file })),
    new Set(),
  )
  // Folder rows give an empty array and vanish: a folder `src`, its file `a.ts` and a file `b.ts`
  // are three rows but two files.
  return rows.flatMap((row) => (row.kind === 'file' ? row.file.file : []))
}
