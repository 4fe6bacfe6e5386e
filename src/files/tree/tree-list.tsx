import { useVirtualizer } from '@tanstack/react-virtual'
import { useEffect, useId, useRef, useState, type Dispatch, type MouseEvent, type Ref, type SetStateAction } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { pathBaseName } from '../../lib/paths'
import { placeOfContextMenu } from '../../kit/rows/action-menu'
import type { MenuPlace } from '../../shell/sidebar-view-store'
import { mergeClassNames } from '../../ui/class-names'
import { isSecondHalf } from '../../ui/double-click'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { useSharedRef } from '../../ui/shared-ref'
import { onWorkspacePathMoved, remapMovedPath } from '../../kit/files/tabs/workspace-path-moves'
import type { TreeScope } from './folder-listings'
import type { GitMarks } from './git-marks'
import './tree.css'
import type { TreeActions } from './tree-actions'
import { useTreeKeys } from './tree-keys'
import { ErrorRow, SidebarFileTreeRow, UnusableRow } from './tree-row'
import { findNode, type TreeFolder, type TreeNode, type TreeRow } from './tree-rows'
import { useTreeDrag } from './use-tree-drag'
import type { useFileTreeUpload } from './use-file-tree-upload'

/** The row that keys are for; null: that of the file on screen. `isBelow`: the last press was below it, in the folder at the top. */
export type FocusedRow = { path: string; index: number; isBelow?: boolean } | null

type TreeListProps = {
  ref: Ref<HTMLDivElement>
  scope: TreeScope
  tree: { rows: readonly TreeRow[]; rootFolder: TreeFolder | undefined }
  actions: TreeActions
  marks: GitMarks
  upload: ReturnType<typeof useFileTreeUpload>
  menu: { path: string; place: MenuPlace } | null
  selectedPath: string | null
  openPaths: ReadonlySet<string>
  focused: FocusedRow
  setFocused: Dispatch<SetStateAction<FocusedRow>>
  /** The file on screen may go, and another one come in its place. */
  isDeleting: boolean
  /** Something else is shown in its place. */
  hidden: boolean
}

/** Until a row has been measured. */
const rowHeight = 28

export function TreeList(props: TreeListProps) {
  const { ref, scope, tree, actions, marks, upload, menu, selectedPath, openPaths, focused, setFocused, isDeleting, hidden } = props
  const { t } = useI18n()
  const id = useId()
  const scrollerRef = useRef<HTMLDivElement>(null)
  const { rows, rootFolder } = tree
  const wanted = focused?.path ?? selectedPath
  const found = rows.findIndex(({ key }) => key === wanted)
  // When it is gone, what stands in its place follows it.
  const focusedIndex = found < 0 ? Math.min(focused?.index ?? 0, rows.length - 1) : found
  const revealed = useRef<string | null>(null)
  const movedTo = useRef<string | null>(null)
  useEffect(
    () =>
      onWorkspacePathMoved(({ from, to }) => {
        setFocused((row) => row && { ...row, path: remapMovedPath(row.path, from, to) ?? row.path })
        movedTo.current = revealed.current && remapMovedPath(revealed.current, from, to)
      }),
    [setFocused],
  )

  const [isAtTop, setIsAtTop] = useState(true)
  // oxlint-disable-next-line react/incompatible-library -- its answers are only read while drawing
  const list = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scrollerRef.current,
    estimateSize: () => rowHeight,
    getItemKey: (index) => rows[index]!.key,
    overscan: 12,
    paddingEnd: 24,
    // What somebody looks at stays where it is while files come and go above it. At the top they see what comes.
    anchorTo: isAtTop ? 'start' : 'end',
    onChange: ({ scrollOffset }) => setIsAtTop(!scrollOffset),
    // Rows that aren't laid out would count as having no height.
    useCachedMeasurements: hidden,
  })

  // The file on screen comes into sight once its row is there, and then leaves the tree to the user.
  const selectedIndex = rows.findIndex(({ key }) => key === selectedPath)
  useEffect(() => {
    // Whoever deletes files goes on among them.
    if (isDeleting) revealed.current = selectedPath
    if (hidden || revealed.current === selectedPath || (selectedPath && selectedIndex < 0)) return
    revealed.current = selectedPath
    // Whoever has renamed its folder goes on there.
    const isMoved = selectedPath !== null && movedTo.current === selectedPath
    movedTo.current = null
    if (!isMoved) setFocused(null)
    const index = isMoved ? focusedIndex : selectedIndex
    if (index >= 0) list.scrollToIndex(index, { align: 'auto' })
  }, [hidden, isDeleting, list, selectedPath, selectedIndex, focusedIndex, setFocused])

  const focusRow = (index: number) => {
    setFocused(rows[index] ? { path: rows[index].key, index } : null)
    list.scrollToIndex(index, { align: 'auto' })
  }
  const onKeyDown = useTreeKeys({ rows, focusedIndex, focusRow, actions })
  const drag = useTreeDrag({ scope, rows, actions, upload })

  const nodeAt = (event: MouseEvent): TreeNode | null => findNode(rows, event.target)
  const focusNode = ({ path }: TreeNode) => setFocused({ path, index: rows.findIndex(({ key }) => key === path) })
  const isTreeEmpty = rootFolder && rows.length === 0 && rootFolder.error === undefined
  return (
    <div
      ref={useSharedRef(scrollerRef, ref)}
      role="tree"
      tabIndex={0}
      hidden={hidden}
      aria-label={t('sidebarFilesTree.label', { name: pathBaseName(scope.root) })}
      aria-activedescendant={focusedIndex < 0 ? undefined : `${id}-${focusedIndex}`}
      aria-busy={!rootFolder}
      data-drop-target={drag.target === scope.root || undefined}
      className={mergeClassNames(
        'mv-tree-scroller min-h-0 flex-1 overflow-y-auto overscroll-contain px-1 outline-none',
        hidden && 'hidden',
      )}
      onKeyDown={onKeyDown}
      onClick={(event) => {
        const node = nodeAt(event)
        // Some rows stand for no file, such as that of a folder that can't be read.
        if (!node && (event.target as Element).closest('.mv-tree-row')) return
        // The folder at the top has no row of its own, so keys are still for the one that they were for.
        if (!node) return setFocused({ path: rows[focusedIndex]?.key ?? scope.root, index: Math.max(0, focusedIndex), isBelow: true })
        focusNode(node)
        if (node.type === 'directory') {
          if (!isSecondHalf(event)) actions.toggle(node.path)
        } else {
          actions.select(node)
          catchSecondPress(() => actions.select(node, { pin: true }))
        }
      }}
      onDoubleClick={(event) => {
        const node = nodeAt(event)
        if (node?.type === 'file') actions.select(node, { pin: true })
      }}
      onContextMenu={(event) => {
        const node = nodeAt(event)
        if (!node) return
        focusNode(node)
        actions.setMenu({ path: node.path, place: placeOfContextMenu(event) })
      }}
      {...drag.handlers}
    >
      {rootFolder?.error !== undefined && <RootFailure message={rootFolder.error} onRetry={() => void actions.refresh(scope.root)} />}
      {!rootFolder && (
        <Placeholder isBusy className="h-auto">
          {t('sidebarFilesTree.state.loading')}
        </Placeholder>
      )}
      {isTreeEmpty && (
        <EmptyTree isFiltered={scope.respectGitignore} hasHidden={rootFolder.nodes.length > 0} isMissing={rootFolder.isMissing} />
      )}
      <div role="none" className="relative" style={{ height: list.getTotalSize() }}>
        {list.getVirtualItems().map(({ key, index, start }) => {
          const row = rows[index]!
          return (
            <div key={key} ref={list.measureElement} data-index={index} role="none" className="absolute inset-x-0" style={{ top: start }}>
              {row.kind === 'error' ? (
                <ErrorRow row={row} actions={actions} />
              ) : row.kind === 'unusable' ? (
                <UnusableRow row={row} />
              ) : (
                <SidebarFileTreeRow
                  id={`${id}-${index}`}
                  row={row}
                  actions={actions}
                  isActive={row.key === selectedPath}
                  isOpen={openPaths.has(row.key)}
                  isFocused={index === focusedIndex}
                  isBusy={upload.uploadingDirectory === row.key}
                  isDropTarget={drag.target === row.key}
                  isDragSource={drag.source === row.key}
                  gitLetter={marks.letterByPath.get(row.key)}
                  modifiedCount={marks.countsByDir.get(row.key)?.modified}
                  addedCount={marks.countsByDir.get(row.key)?.added}
                  menuPlace={menu?.path === row.key ? menu.place : null}
                />
              )}
            </div>
          )
        })}
      </div>
    </div>
  )
}

function RootFailure({ message, onRetry }: { message: string; onRetry(): void }) {
  const { t } = useI18n()
  return (
    <LoadFailure className="h-auto" title={t('sidebarFilesTree.state.listingFailed')} onTryAgain={onRetry}>
      {message}
    </LoadFailure>
  )
}

function EmptyTree({ isFiltered, hasHidden, isMissing }: { isFiltered: boolean; hasHidden: boolean; isMissing: boolean | undefined }) {
  const { t } = useI18n()
  if (isMissing) return <Placeholder icon="folder" className="h-auto" title={t('sidebarFilesTree.empty.missing')} />
  return (
    <Placeholder icon="folder" className="h-auto" title={t('sidebarFilesTree.empty.title')}>
      {t('sidebarFilesTree.empty.description')}
      {isFiltered && <p>{t('sidebarFilesTree.empty.allIgnored')}</p>}
      {hasHidden && <p>{t('sidebarFilesTree.empty.hidden')}</p>}
    </Placeholder>
  )
}

/** The first file makes room for itself beside the tree, so the second press of a double click may land in it. */
function catchSecondPress(act: () => void): void {
  window.addEventListener(
    'mousedown',
    (event) => {
      if (event.detail !== 2) return
      event.preventDefault()
      event.stopPropagation()
      act()
    },
    { capture: true, once: true },
  )
}
