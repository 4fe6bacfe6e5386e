/*
 * Draws the three kinds of row that flattenFileTree produces: a file or folder, the failure of a
 * listing, and a name that cannot be used. Expansion, depth and position arrive ready-made in
 * `row`, and what the user asks for leaves through `actions`, so a row changes nothing in the tree
 * by itself. A file or folder row writes its path to `data-file-tree-path`, from which findNode
 * gets back to the node when an event reaches the tree. Depth goes to the styles as `--depth`, so
 * rows can be a flat list and still look nested.
 */
import { memo, useState, type CSSProperties } from 'react'
import { formatFileSize } from '../../i18n/file-size'
import { useI18n } from '../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { ActionMenu, ownEvents } from '../../kit/rows/action-menu'
import type { MenuPlace } from '../../shell/sidebar-view-store'
import { IconButton } from '../../ui/icon-button'
import { FileIcon } from '../../ui/icons/file-icon'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { RowMenuItems } from './row-menu-items'
import { ChangeCount, FileStatusMarks } from './status-marks'
import type { TreeActions } from './tree-actions'
import type { TreeErrorRow, TreeNodeRow, TreeUnusableRow } from './tree-rows'

type SidebarFileTreeRowProps = {
  id: string
  /**
   * Compared by identity in `memo`. flattenFileTree builds new row objects on each run, so
   * rendering is spared only while the same flattened list is in use.
   */
  row: TreeNodeRow
  /**
   * Has to stay the same object between renders too, or `memo` spares nothing.
   */
  actions: TreeActions
  /** The file on screen. */
  isActive: boolean
  isOpen: boolean
  isFocused: boolean
  /** Files are being uploaded into it. */
  isBusy: boolean
  isDropTarget: boolean
  isDragSource: boolean
  /** Of a file that has changed. */
  gitLetter: string | undefined
  /** Of a folder. */
  modifiedCount: number | undefined
  addedCount: number | undefined
  /**
   * Set while the menu is open. It then mounts the menu even in a row that no pointer has entered,
   * and keeps it visible without hovering.
   */
  menuPlace: MenuPlace | null
}

/** Presses and drags are followed by the tree as a whole. */
export const SidebarFileTreeRow = memo(function SidebarFileTreeRow(props: SidebarFileTreeRowProps) {
  const {
    id,
    row,
    actions,
    isActive,
    isOpen,
    isFocused,
    isBusy,
    isDropTarget,
    isDragSource,
    gitLetter,
    modifiedCount = 0,
    addedCount = 0,
    menuPlace,
  } = props
  // Position and count take in the shown nodes alone: with three entries, one of them a hidden dot
  // file, `siblingCount` is 2. Error and unusable rows are not counted.
  const { node, depth, isExpanded, isLoading, position, siblingCount } = row
  const { t } = useI18n()
  const isFolder = node.type === 'directory'
  // The button and its menu are the dear part of a row, and most rows only scroll by. A finger has no other way to know of them.
  const [wasVisited, setVisited] = useState(() => matchMedia('(pointer: coarse)').matches)
  // React writes `false` in a data attribute as the text "false", which a selector for the bare
  // attribute still matches; `undefined` leaves it out. Likewise a file gets no `aria-expanded`,
  // since `false` would announce it as a closed folder. Depth starts at 0, but `aria-level` at 1.
  return (
    <div
      id={id}
      role="treeitem"
      aria-level={depth + 1}
      aria-posinset={position}
      aria-setsize={siblingCount}
      aria-expanded={isFolder ? isExpanded : undefined}
      aria-selected={isActive}
      data-file-tree-path={node.path}
      data-focused={isFocused || undefined}
      data-drop-target={isDropTarget || undefined}
      draggable
      className={`mv-tree-row group ${isDragSource ? 'opacity-50' : ''} ${
        isActive ? 'bg-selection text-selection-foreground' : 'hover:bg-hover active:bg-active'
      }`}
      style={{ '--depth': depth } as CSSProperties}
      onPointerEnter={() => setVisited(true)}
    >
      {isFolder ? (
        <Icon name={isExpanded ? 'arrow-down-s' : 'arrow-right-s'} className="text-muted-foreground" />
      ) : (
        <FileIcon filePath={node.path} />
      )}
      <bdi title={node.path} className="min-w-0 grow truncate">
        {revealHiddenCharacters(node.name)}
      </bdi>
      {(isLoading || isBusy) && (
        <span className="mv-after-a-while flex text-muted-foreground">
          <Spinner className="size-3.5" />
        </span>
      )}
      {/* Whoever points finds it in the preview. */}
      {node.size !== undefined && (
        <span className="hidden shrink-0 text-micro text-faint-foreground tabular-nums pointer-coarse:inline">
          {formatFileSize(node.size)}
        </span>
      )}
      {isFolder ? (
        <ChangeCount modified={modifiedCount} added={addedCount} />
      ) : (
        <FileStatusMarks path={node.path} {...{ isOpen, gitLetter }} />
      )}
      {(wasVisited || menuPlace) && (
        <span
          className="-my-0.5 hidden group-hover:flex data-open:flex pointer-coarse:flex"
          data-open={menuPlace ? '' : undefined}
          {...ownEvents}
        >
          <ActionMenu
            label={t('sidebarFilesTree.actions.fileMenuTitle', { name: node.name })}
            place={menuPlace}
            onPlaceChange={(place) => actions.setMenu(place && { path: node.path, place })}
            findFocus={actions.findTree}
            align="end"
            tabIndex={-1}
            className="size-6 pointer-coarse:size-touch"
          >
            <RowMenuItems node={node} actions={actions} />
          </ActionMenu>
        </span>
      )}
    </div>
  )
})

/** Stands below a folder that could not be listed. */
export function ErrorRow({ row: { directory, depth, message }, actions }: { row: TreeErrorRow; actions: TreeActions }) {
  const { t } = useI18n()
  // With `||` an empty message gets the general text too: flattenFileTree makes an error row for
  // any error that is not undefined, even an empty one.
  const text = message || t('sidebarFilesTree.state.listingFailed')
  // Not a treeitem, in keeping with the sibling counts, which leave this row out. The button's
  // `onClick` stands after the spread, so that nothing in `ownEvents` can replace it.
  return (
    <div role="none" className="mv-tree-row text-error" style={{ '--depth': depth } as CSSProperties}>
      <Icon name="error-warning" />
      <span title={text} className="min-w-0 grow truncate">
        {text}
      </span>
      <IconButton
        icon="refresh"
        label={t('sidebarFilesTree.actions.refreshTitle')}
        className="size-6"
        {...ownEvents}
        onClick={() => void actions.refresh(directory)}
      />
    </div>
  )
}

/** What could be opened or deleted by this name would be another file. */
export function UnusableRow({ row: { name, depth } }: { row: TreeUnusableRow }) {
  const { t } = useI18n()
  // Has no `data-file-tree-path`, and findNode returns nodes of node rows alone, so no action can
  // take this name for a usable path. Spaces are kept as they are, because they may be all that
  // tells this name from another.
  return (
    <div
      role="none"
      className="mv-tree-row text-muted-foreground"
      style={{ '--depth': depth } as CSSProperties}
      title={t('sidebarFilesTree.state.unusableName')}
    >
      <Icon name="error-warning" />
      <bdi className="min-w-0 grow truncate whitespace-pre">{revealHiddenCharacters(name)}</bdi>
      <span className="sr-only">{t('sidebarFilesTree.state.unusableName')}</span>
    </div>
  )
}
