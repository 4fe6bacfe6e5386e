/*
 * Draws the rows of the list of changes that can be folded: the header of a group and a folder
 * within it. Both hand their files to the same set of buttons, which stages, unstages or reverts
 * them together. Whether a row is open is decided outside: a click reports the row's key, and the
 * new state comes back as a prop.
 */
import { memo } from 'react'
import type { TranslationKey } from '../../i18n/translate'
import { useI18n } from '../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { normalizePath } from '../../lib/paths'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { useGitStore } from '../state/git-store'
import { revertFiles } from './change-files'
import { inBulk, revertedInBulk, type ChangesGroup, type ChangesGroupId, type ChangesRow } from './changes-rows'
import { moveIndexPaths } from './index-queue'

/**
 * `isActive` puts the row's main button in the tab order, and the others get -1. `rowKey` goes
 * back through `onToggle`, so one function can serve many rows and needn't change between renders,
 * which would defeat `memo`.
 */
type SharedProps = { directory: string; isActive: boolean; rowKey: string; onToggle: (key: string) => void }

const titles: Record<ChangesGroupId, TranslationKey> = {
  conflicts: 'gitView.changes.group.conflicts',
  staged: 'gitView.changes.group.staged',
  working: 'gitView.changes.group.working',
}

/**
 * Its depth of -1 places it above folders of depth 0 for whatever reads `data-depth`. The buttons
 * beside it keep their default place in the tab order, even while the row isn't active.
 */
export const GroupHeaderRow = memo(function GroupHeaderRow(props: SharedProps & { group: ChangesGroup; isOpen: boolean }) {
  const {
    directory,
    isActive,
    rowKey,
    onToggle,
    group: { id, files },
    isOpen,
  } = props
  const { t } = useI18n()
  return (
    <div className="flex h-full items-center gap-1 pe-1.5">
      <button
        type="button"
        data-row-main
        data-depth={-1}
        tabIndex={isActive ? 0 : -1}
        aria-expanded={isOpen}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md px-1 text-start text-muted-foreground hover:text-foreground"
        onClick={() => onToggle(rowKey)}
      >
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} />
        <span className="font-medium">{t(titles[id])}</span>
        <span className="tabular-nums">{files.length}</span>
      </button>
      <BulkActions
        directory={directory}
        group={id}
        files={files}
        stageLabel={t('gitView.changes.stageAll')}
        unstageLabel={t('gitView.changes.unstageAll')}
        revertLabel={t('gitView.changes.revertAll')}
      />
    </div>
  )
})

type DirectoryRowProps = SharedProps & { row: Extract<ChangesRow, { kind: 'directory' }> }

export const DirectoryRow = memo(function DirectoryRow({ directory, isActive, rowKey, onToggle, row }: DirectoryRowProps) {
  const { t } = useI18n()
  const { path: folder, label, depth, files, group, isOpen } = row
  // "src/ui/" becomes "src/ui", for the labels and for `revertFiles` alike.
  const path = folder.replace(/\/$/, '')
  // The indent grows by 14 pixels a level from a base of 6, so depth 2 starts at 34. The number of
  // files is shown while the folder is closed, when its rows can't be seen.
  return (
    <div
      className="group/row flex h-full items-center gap-1 rounded-md pe-1.5 hover:bg-hover"
      style={{ paddingInlineStart: 6 + depth * 14 }}
    >
      <button
        type="button"
        data-row-main
        data-depth={depth}
        tabIndex={isActive ? 0 : -1}
        aria-expanded={isOpen}
        aria-label={t(isOpen ? 'gitView.changes.collapseDirectoryAria' : 'gitView.changes.expandDirectoryAria', { path })}
        title={path}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-sm text-start text-muted-foreground"
        onClick={() => onToggle(rowKey)}
      >
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="shrink-0" />
        <bdi className="truncate">{revealHiddenCharacters(label)}</bdi>
        {!isOpen && <span className="text-meta tabular-nums">{files.length}</span>}
      </button>
      {/* The focus doesn't reach what isn't drawn. */}
      <span className="sr-only flex group-has-focus-visible/row:not-sr-only group-hover/row:not-sr-only pointer-coarse:not-sr-only">
        <BulkActions
          directory={directory}
          group={group.id}
          files={files}
          folder={path}
          isInTabOrder={isActive}
          stageLabel={t('gitView.changes.stageDirectoryAria', { path })}
          unstageLabel={t('gitView.changes.unstageDirectoryAria', { path })}
          revertLabel={t('gitView.changes.revertDirectoryAria', { path })}
        />
      </span>
    </div>
  )
})

type BulkActionsProps = {
  directory: string
  group: ChangesGroupId
  files: ChangesGroup['files']
  /**
   * Given for a folder row, left out for a whole group. It is passed on to `revertFiles`.
   */
  folder?: string
  /**
   * A folder row passes its `isActive` here, so that Tab doesn't stop at the buttons of every
   * folder.
   */
  isInTabOrder?: boolean
} & Record<'stageLabel' | 'unstageLabel' | 'revertLabel', string>

/** Conflicts are solved one by one. */
function BulkActions({ directory, group, files, folder, isInTabOrder = true, stageLabel, unstageLabel, revertLabel }: BulkActionsProps) {
  // What can be staged or unstaged together may be fewer than `files`, and what can be reverted
  // together is worked out separately below.
  const paths = inBulk(files)
  // Before the first commit that would be all there is in the folder.
  const hasCommit = useGitStore(({ directories }) => directories.get(normalizePath(directory))?.status?.commit !== null)
  // This return has to stay below the store hook, since React needs the same hooks in the same
  // order at each render.
  if (group === 'conflicts' || paths.length === 0) return null
  const look = { className: 'size-6', tabIndex: isInTabOrder ? 0 : -1 }
  // Staged files can be taken out of the index here but not reverted.
  if (group === 'staged') {
    return <IconButton {...look} icon="subtract" label={unstageLabel} onClick={() => moveIndexPaths(directory, paths, 'unstage')} />
  }
  // Reverting needs a commit to go back to and at least one file that allows it. `hasCommit` is
  // false just for a commit of null: while the status isn't loaded it is undefined, which counts
  // as true. `revertFiles` gets the files themselves, whereas staging gets paths.
  return (
    <>
      {hasCommit && revertedInBulk(files).length > 0 && (
        <IconButton {...look} icon="arrow-go-back" label={revertLabel} onClick={() => void revertFiles(directory, files, folder)} />
      )}
      <IconButton {...look} icon="add" label={stageLabel} onClick={() => moveIndexPaths(directory, paths, 'stage')} />
    </>
  )
}
