/*
 * Draws the search field, the button for a new file, the menu of the whole tree and, while there
 * is a query, its two options. Query and options belong to the owner and change only through the
 * callbacks. Most commands go to `actions`, while the switch for ignored files and the collapsing
 * of folders go straight to their stores. The arrow key leads from the field into the results or
 * the tree, which are looked up in the page under the common `data-file-tree` element.
 */
import type { RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { parentDirectory, pathBaseName } from '../../lib/paths'
import { setFilesViewShowGitignored, useFilesViewShowGitignored } from '../../shell/file-listing-switches'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Icon } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { keepWriter } from '../../ui/keep-focus'
import { PanelToolbar } from '../../ui/panel-toolbar'
import { SearchInput } from '../../ui/search-input'
import { Spinner } from '../../ui/spinner'
import { useFilesViewTabsStore } from '../../kit/files/tabs/files-view-tabs-store'
import type { TreeActions } from './tree-actions'
import type { TreeNode, TreeRow } from './tree-rows'

type Options = { regex: boolean; includeHidden: boolean }

type TreeToolbarProps = {
  searchRef: RefObject<HTMLInputElement | null>
  actions: TreeActions
  rows: readonly TreeRow[]
  /** What was used last, in the tree or on screen. New files go into it or beside it. */
  lastPath: string | null
  /** Into the folder at the top, which has no row of its own. */
  isUploading: boolean
  query: string
  onQueryChange(query: string): void
  /** What the query finds first is wanted, if need be as soon as it is found. */
  onOpenFirst(): void
  searchOptions: Options
  onSearchOptionsChange(options: Options): void
}

/** The search field, and what concerns the tree as a whole. */
export function TreeToolbar(props: TreeToolbarProps) {
  const { searchRef, actions, rows, lastPath, isUploading, query, onQueryChange, onOpenFirst, searchOptions, onSearchOptionsChange } = props
  const { t } = useI18n()
  const { root, files } = actions
  // Made up from the path, because the top folder appears in no row from which a node could be
  // taken.
  const rootNode: TreeNode = { name: pathBaseName(root), path: root, type: 'directory' }
  // The owner gets a whole new object, in which the other option keeps its value.
  const toggle = (option: keyof Options) => onSearchOptionsChange({ ...searchOptions, [option]: !searchOptions[option] })
  // A new file and uploads are offered only where `files` has `uploadFile`. A new folder does not
  // depend on it.
  return (
    <>
      <PanelToolbar className="gap-0.5">
        <SearchInput
          ref={searchRef}
          data-file-search=""
          inputSize="compact"
          value={query}
          label={t('sidebarFilesTree.search.placeholder')}
          className="grow"
          onValueChange={onQueryChange}
          onKeyDown={(event) => {
            // While an input method is composing, Enter confirms the characters and must not open
            // anything.
            if (event.key === 'Enter' && !isImeComposing(event)) onOpenFirst()
            if (event.key !== 'ArrowDown') return
            // Otherwise the key would also move the caret in the field.
            event.preventDefault()
            const tree = event.currentTarget.closest('[data-file-tree]')
            // With a query the focus goes to the first button inside a section, which passes over
            // the option buttons, as they stand in none. A query of blanks counts as none, as it
            // does for showing the options.
            tree?.querySelector<HTMLElement>(query.trim() ? ':scope section button' : '[role="tree"]')?.focus()
          }}
        />
        {files?.uploadFile && (
          <IconButton
            icon="file-add"
            label={t('sidebarFilesTree.actions.newFileTitle')}
            onClick={() => actions.openDialog('createFile', folderAround(lastPath, rows, rootNode))}
          />
        )}
        {isUploading && (
          <span
            role="status"
            aria-label={t('sidebarFilesTree.state.uploading')}
            title={t('sidebarFilesTree.state.uploading')}
            className="flex px-1.5 text-muted-foreground"
          >
            <Spinner className="size-3.5" />
          </span>
        )}
        <TreeMenu actions={actions} rootNode={rootNode} />
      </PanelToolbar>
      {query.trim() !== '' && (
        <div className="mv-touch-buttons flex gap-1 p-2">
          <Button
            variant="chip"
            size="xs"
            dir="ltr"
            aria-pressed={searchOptions.regex}
            title={t('sidebarFilesTree.search.regex')}
            aria-label={t('sidebarFilesTree.search.regex')}
            onClick={() => toggle('regex')}
          >
            .*
          </Button>
          <Button variant="chip" size="xs" aria-pressed={searchOptions.includeHidden} onClick={() => toggle('includeHidden')}>
            {t('sidebarFilesTree.search.hidden')}
          </Button>
        </div>
      )}
    </>
  )
}

function folderAround(path: string | null, rows: readonly TreeRow[], rootNode: TreeNode): TreeNode {
  // A null path matches no row. Neither does a path without a row of its own, such as a file in a
  // closed folder; that one is handled by its text below.
  const row = rows.find(({ key }) => key === path)
  // A folder used last takes the new file itself, whether it is open or not.
  if (row?.kind === 'node' && row.node.type === 'directory') return row.node
  // With the top folder `/work/app`, the path `/work/app/src/a.ts` gives `/work/app/src`. The
  // slash in the comparison keeps `/work/app2/b.ts` from passing as a path inside. Paths from
  // elsewhere end up at the top folder.
  const folder = path?.startsWith(`${rootNode.path}/`) ? parentDirectory(path) : null
  // Built from the path, since the folder need not have a row at present.
  return folder ? { name: pathBaseName(folder), path: folder, type: 'directory' } : rootNode
}

/**
 * New folders and uploads from this menu go to the top folder whatever was used last, unlike the
 * button for a new file.
 */
function TreeMenu({ actions, rootNode }: { actions: TreeActions; rootNode: TreeNode }) {
  const { t } = useI18n()
  // Subscribed to, so that icon and label change with the switch. The store for collapsing is only
  // read on selection, as nothing here shows its state.
  const showsIgnored = useFilesViewShowGitignored()
  const { root, files } = actions
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon="more-2" label={t('sidebarFilesTree.actions.treeMenuTitle')} hasTooltip={false} onMouseDown={keepWriter} />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="min-w-48">
        <DropdownMenuItem onSelect={() => actions.openDialog('createFolder', rootNode)}>
          <Icon name="folder-add" />
          {t('sidebarFilesTree.menu.newFolder')}
        </DropdownMenuItem>
        {files?.uploadFile && (
          <DropdownMenuItem onSelect={() => actions.pickFiles(root)}>
            <Icon name="upload-2" />
            {t('sidebarFilesTree.menu.uploadFiles')}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem onSelect={() => setFilesViewShowGitignored(!showsIgnored)}>
          <Icon name={showsIgnored ? 'eye-off' : 'eye'} />
          {t(`filesView.tree.actions.${showsIgnored ? 'hide' : 'show'}Gitignored`)}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => useFilesViewTabsStore.getState().collapseAllExpandedPaths(root)}>
          <Icon name="subtract" />
          {t('sidebarFilesTree.actions.collapseAllTitle')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={actions.refreshAll}>
          <Icon name="refresh" />
          {t('sidebarFilesTree.actions.refreshTitle')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
