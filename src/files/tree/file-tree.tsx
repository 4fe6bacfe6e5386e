/*
 * Draws the file tree of a chat's folder with its toolbar, search, uploads and dialogs. Rows are
 * worked out from the folder listings and the expanded paths, both kept in stores; folders found
 * expanded but not yet listed are then asked for, and their answers bring new rows. What the user
 * does goes through one `actions` object, which writes to the stores or opens a dialog. The
 * listing and the following of the disk happen only while the tree is visible.
 */
import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { useChatsRoot } from '../../sessions/chat-scope'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { contextPanelDirectoryKey, getActiveZoneTab } from '../../shell/context-panel/context-panel'
import { isFileTab } from '../../shell/context-panel/context-panel-tabs'
import { zoneOfSurface } from '../../shell/context-panel/context-surfaces'
import { useDirectoryShowHidden, useFilesViewShowGitignored } from '../../shell/file-listing-switches'
import { useFocusWhenAsked } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import type { MenuPlace } from '../../shell/sidebar-view-store'
import { Placeholder } from '../../ui/placeholder'
import { useLastShown } from '../../ui/use-last-shown'
import { openFileToUse } from '../../kit/files/open-file-to-use'
import { useFilesApi } from '../../kit/files/files-api'
import { useKeptState } from '../../kit/use-kept-state'
import { useFilesViewTabsStore } from '../../kit/files/tabs/files-view-tabs-store'
import { openFoldersAround } from '../../kit/files/tabs/open-folders-around'
import { onFolderShown } from '../view/show-folder'
import { FileDialog, type FileDialogRequest } from './file-dialog'
import { listFolder, selectFolders, showChanges, useFolderListings, type TreeScope } from './folder-listings'
import { followFolders } from './follow-disk'
import { useGitMarks } from './git-marks'
import type { TreeActions } from './tree-actions'
import { type FocusedRow, TreeList } from './tree-list'
import { flattenFileTree } from './tree-rows'
import { TreeSearch } from './tree-search'
import { TreeToolbar } from './tree-toolbar'
import { useFileTreeUpload } from './use-file-tree-upload'

/** The files of the chat's folder. It follows the disk while it can be seen. */
export function SidebarFilesTree({ visible }: { visible: boolean }) {
  const { t } = useI18n()
  const root = normalizePath(useChatDirectory())
  // A chat without a project gets its own folder there with its first message.
  const chatsRoot = normalizePath(useChatsRoot())
  if (!root || root === chatsRoot)
    return (
      <Placeholder icon="folder" title={t('contextPanel.noProject')}>
        {t('sidebarFilesTree.empty.noFolder')}
      </Placeholder>
    )
  // The key mounts a new tree for another root, so no focused row, menu or dialog is carried over.
  return <WorkspaceTree key={root} root={root} visible={visible} />
}

/**
 * One shared array: a new one from the store's selector each time would look like a change and
 * draw without end.
 */
const noPaths: readonly string[] = []

function WorkspaceTree({ root, visible }: { root: string; visible: boolean }) {
  const files = useFilesApi()
  const respectGitignore = !useFilesViewShowGitignored()
  // Kept the same between renders, because the effects that list and follow folders start again
  // when it changes.
  const scope = useMemo<TreeScope>(() => ({ root, respectGitignore }), [root, respectGitignore])
  const treeRef = useRef<HTMLDivElement>(null)
  const [query, setQuery] = useKeptState(`file-search ${root}`, '')
  // The tree is hidden during a search, so a request to show a folder in it has to clear the
  // query.
  useEffect(() => onFolderShown((directory) => normalizePath(directory) === root && setQuery('')), [root, setQuery])
  // The wish to open the first result, which may come before there are results. It lasts until
  // `TreeSearch` reports that it opened one, or the query changes.
  const [isFirstWanted, setFirstWanted] = useState(false)
  const [searchOptions, setSearchOptions] = useKeptState(`file-search-options ${root}`, { regex: false, includeHidden: false })
  const [focused, setFocused] = useState<FocusedRow>(null)
  const [menu, setMenu] = useState<{ path: string; place: MenuPlace } | null>(null)
  // Null closes the dialog, while `shownDialog` still holds the request it needs to draw. `count`
  // tells two requests for the same file apart, so the second gets a fresh dialog.
  const [dialog, setDialog] = useState<{ request: FileDialogRequest; count: number } | null>(null)
  const shownDialog = useLastShown(dialog)
  const dialogCount = useRef(0)

  const { selectedPath, openPaths } = useOpenFiles(root)
  const { marks, refreshMarks } = useGitMarks(root)
  const { shownFolders, ...tree } = useTreeRows(scope, treeRef, visible, refreshMarks)
  // Once: the user may close them again.
  useEffect(() => {
    if (visible && selectedPath) openFoldersAround(root, selectedPath)
  }, [root, visible, selectedPath])
  // Only when no file is on screen does the tree take the focus meant for one.
  useFocusWhenAsked('file', visible && selectedPath === null, () => treeRef.current?.focus())
  const searchRef = useRef<HTMLInputElement>(null)
  useFocusWhenAsked('file-search', visible, () => {
    searchRef.current?.focus()
    searchRef.current?.select()
  })

  const refresh = useCallback((path: string) => showChanges(scope, path), [scope])
  const upload = useFileTreeUpload({ root, refreshDirectory: refresh })
  // Taken out so that `actions` depends on this function and not on the whole `upload` object.
  const { pickFiles } = upload

  const actions = useMemo<TreeActions>(
    () => ({
      root,
      files,
      toggle: (path) => useFilesViewTabsStore.getState().toggleExpandedPath(root, path),
      select({ path }, { pin = false } = {}) {
        // A pinned file is opened to be used; otherwise it is only a preview.
        if (pin) openFileToUse(root, path)
        else useUIStore.getState().openContextFile(root, path, { preview: true })
      },
      refresh,
      refreshAll() {
        refreshMarks()
        // Read from the ref at the moment of the call, so `actions` need not change with the rows.
        // With /p/src open in /p, both /p and /p/src are listed again.
        void showChanges(scope, ...shownFolders.current)
      },
      openDialog: (kind, node) => setDialog({ request: { kind, node }, count: (dialogCount.current += 1) }),
      setMenu,
      pickFiles,
      findTree: () => treeRef.current,
    }),
    [root, scope, files, refresh, refreshMarks, shownFolders, pickFiles],
  )

  // Spaces alone are no search. While searching, the tree is hidden but stays mounted.
  const isSearching = query.trim() !== ''
  return (
    <div data-file-tree className="flex min-h-0 flex-1 flex-col">
      <TreeToolbar
        {...{ searchRef, actions, query, searchOptions }}
        rows={tree.rows}
        lastPath={(!isSearching && (focused?.isBelow ? root : focused?.path)) || selectedPath}
        isUploading={upload.uploadingDirectory === root}
        onQueryChange={(next) => {
          setQuery(next)
          // The wish was for the results of the query before.
          setFirstWanted(false)
        }}
        onOpenFirst={() => setFirstWanted(true)}
        onSearchOptionsChange={setSearchOptions}
      />
      {isSearching && (
        <div className="min-h-0 flex-1 overflow-y-auto">
          <TreeSearch
            {...{ root, query, selectedPath }}
            options={{ ...searchOptions, respectGitignore }}
            isFirstWanted={isFirstWanted}
            onFirstOpened={() => setFirstWanted(false)}
          />
        </div>
      )}
      <TreeList
        {...{ ref: treeRef, scope, tree, actions, marks, upload, menu, selectedPath, openPaths, focused, setFocused }}
        isDeleting={dialog?.request.kind === 'delete'}
        hidden={isSearching}
      />
      {upload.uploadElements}
      {shownDialog && files && (
        <FileDialog
          key={shownDialog.count}
          request={shownDialog.request}
          isOpen={dialog !== null}
          files={files}
          scope={scope}
          onClose={() => setDialog(null)}
          onGoOn={(path) => {
            // These rows are from before: a new folder is not among them yet, and what was deleted still is.
            const index = tree.rows.findIndex(({ key }) => key === path)
            // Deleting the row at index 3 keeps 3, the place where the next row moves up. A new
            // folder is not found, so the index of the row focused before stays, or 0 if there was
            // none.
            setFocused((row) => ({ path, index: index < 0 ? (row?.index ?? 0) : index }))
          }}
          findFocus={actions.findTree}
        />
      )}
    </div>
  )
}

/** The panel's tabs say which files are open, and which of them is on screen. */
function useOpenFiles(root: string): { selectedPath: string | null; openPaths: ReadonlySet<string> } {
  const panel = useUIStore((state) => state.contextPanelByDirectory[contextPanelDirectoryKey(root)])
  const zones = useUIStore((state) => state.contextSurfaceZones)
  return useMemo(() => {
    // The active tab of the zone that files are shown in. It may be of another kind, and then no
    // path is selected though files are open.
    const shown = panel && getActiveZoneTab(panel, zones, zoneOfSurface(zones, 'file'))
    const openPaths = new Set(panel?.tabs.filter(isFileTab).map((tab) => normalizePath(tab.targetPath)))
    return { selectedPath: shown && isFileTab(shown) ? normalizePath(shown.targetPath) : null, openPaths }
  }, [panel, zones])
}

/**
 * Joins listings and expanded paths into rows, and keeps both going: what is missing gets listed,
 * and what is open is followed on the disk.
 */
function useTreeRows(scope: TreeScope, treeRef: RefObject<HTMLElement | null>, visible: boolean, refreshMarks: () => void) {
  const folders = useFolderListings(selectFolders(scope))
  const expandedPaths = useFilesViewTabsStore((state) => state.byRoot[scope.root]?.expandedPaths ?? noPaths)
  const showHidden = useDirectoryShowHidden()
  const { rows, unlisted } = useMemo(() => {
    return flattenFileTree({ root: scope.root, folders, expandedPaths: new Set(expandedPaths), showHidden })
  }, [scope, folders, expandedPaths, showHidden])

  useEffect(() => {
    // `listFolder` runs four at once and takes the one that has waited least next. Of a to f, with
    // nothing else running, f, e, d and c start, then a comes before b: among those that wait, the
    // order is right again. A folder already under way is not listed twice.
    if (visible) for (const path of unlisted.toReversed()) void listFolder(scope, path)
  }, [scope, visible, unlisted])

  const shownFolders = useRef<string[]>([])
  // Stands before the effect that follows the disk: effects run in order, so that one finds the
  // folders filled in.
  useEffect(() => {
    const open = rows.flatMap((row) => (row.kind === 'node' && row.isExpanded ? [row.node.path] : []))
    shownFolders.current = [scope.root, ...open]
  }, [scope, rows])
  useEffect(() => {
    // The function reads the folders when asked, so new rows don't start the following anew. What
    // is returned ends it when the tree is hidden.
    if (visible) return followFolders(scope, treeRef, () => shownFolders.current, refreshMarks)
  }, [scope, treeRef, visible, refreshMarks])

  // `rootFolder` is undefined until the root has been listed once.
  return { rows, rootFolder: folders.get(scope.root), shownFolders }
}
