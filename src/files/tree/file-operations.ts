import { translateNow } from '../../i18n/translate-now'
import { isPathWithin, parentDirectory, pathBaseName, relativePath } from '../../lib/paths'
import { isFileSystemError, type FilesApi } from '../../runtime/files/files-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { askForFocus, settleFocus } from '../../shell/awaited-focus'
import { isFileTab } from '../../shell/context-panel/context-panel-tabs'
import { useUIStore } from '../../shell/ui-store'
import { isChangedMeanwhile } from '../../ui/dialogs/ask-before-loss'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { dropFileDraftsWithin } from '../../kit/files/file-drafts'
import { openFileToUse } from '../../kit/files/open-file-to-use'
import { useFilesViewTabsStore } from '../../kit/files/tabs/files-view-tabs-store'
import { openFoldersAround } from '../../kit/files/tabs/open-folders-around'
import { beginWorkspacePathMove } from '../../kit/files/tabs/workspace-path-moves'
import { showChanges, type TreeScope } from './folder-listings'
import { moveWorkspacePath } from './move-workspace-path'
import type { TreeNode } from './tree-rows'

// What the tree does to files. Where a name is asked for, the answer is what is wrong with it, or null when all went well.

export function joinPath(folder: string, name: string): string {
  return folder.endsWith('/') ? folder + name : `${folder}/${name}`
}

/** The folder as people know it: from the workspace on. */
export function nameFolder(root: string, path: string): string {
  return path === root ? pathBaseName(root) : relativePath(path, root)
}

function checkName(name: string): string | null {
  return /[/\\]/.test(name) || name === '.' || name === '..' ? translateNow('sidebarFilesTree.toast.nameHasSlash') : null
}

/** What is made may lie in folders that are made with it. */
function checkNewPath(path: string): string | null {
  return path.split('/').some((name) => !name || checkName(name)) ? translateNow('sidebarFilesTree.toast.pathUnusable') : null
}

function describeConflict({ root }: TreeScope, path: string): string {
  return translateNow('sidebarFilesTree.toast.nameTaken', {
    name: pathBaseName(path),
    folder: nameFolder(root, parentDirectory(path) ?? root),
  })
}

/** The tree may not have this file any more. Answers what is to be done about it. */
function showUnsaved({ root }: TreeScope, path: string): string {
  useUIStore.getState().openContextFile(root, path)
  return translateNow('sidebarFilesTree.toast.nameHasUnsavedText', { name: pathBaseName(path) })
}

export function describeOrExcuse(error: unknown): string {
  return describeFailure(error) ?? translateNow('sidebarFilesTree.toast.operationFailed')
}

/** A host may also answer that it didn't work. */
function requireSuccess({ success }: { success: boolean }): void {
  if (!success) throw new Error(translateNow('sidebarFilesTree.toast.operationFailed'))
}

export async function createFile(files: FilesApi, scope: TreeScope, folder: string, name: string): Promise<string | null> {
  const path = joinPath(folder, name)
  const complaint = checkNewPath(name)
  if (complaint) return complaint
  askForFocus('open-file')
  try {
    // An upload takes the name and makes the file in one step, so nothing is ever emptied by it.
    requireSuccess(await files.uploadFile!(path, new Uint8Array()))
  } catch (error) {
    settleFocus('open-file')
    const isTaken = isFileSystemError(error) && error.reason === 'already-exists'
    return isTaken ? describeConflict(scope, path) : describeOrExcuse(error)
  }
  await showChanges(scope, folder)
  openFileToUse(scope.root, path)
  return null
}

export async function createFolder(files: FilesApi, scope: TreeScope, folder: string, name: string): Promise<string | null> {
  const path = joinPath(folder, name)
  const complaint = checkNewPath(name)
  if (complaint) return complaint
  try {
    // Making a folder that is there already counts as a success.
    if (await exists(files, path)) return describeConflict(scope, path)
    requireSuccess(await files.createDirectory(path))
  } catch (error) {
    return describeOrExcuse(error)
  }
  openFoldersAround(scope.root, path)
  await showChanges(scope, folder)
  return null
}

async function exists(files: FilesApi, path: string): Promise<boolean> {
  try {
    const { entries } = await files.listDirectory(parentDirectory(path) ?? path)
    return entries.some(({ name }) => name === pathBaseName(path))
  } catch (error) {
    if (isFileSystemError(error) && error.reason === 'not-found') return false
    throw error
  }
}

export async function renameNode(files: FilesApi, scope: TreeScope, { path }: TreeNode, name: string): Promise<string | null> {
  const folder = parentDirectory(path) ?? scope.root
  const complaint = checkName(name)
  if (complaint || name === pathBaseName(path)) return complaint
  const outcome = await moveWorkspacePath(files, path, joinPath(folder, name))
  if (outcome.status === 'unsaved') return showUnsaved(scope, outcome.path)
  if (outcome.status === 'conflict') return describeConflict(scope, joinPath(folder, name))
  if (outcome.status === 'failed') return outcome.reason ?? translateNow('sidebarFilesTree.toast.operationFailed')
  await showChanges(scope, folder)
  return null
}

/** `state`: what the user was asked about. */
export async function deleteNode(files: FilesApi, scope: TreeScope, { path }: TreeNode, state?: string | null): Promise<string | null> {
  const runtime = captureRuntime()
  // A large folder takes its time. Until their tabs close, its open files neither miss their place on the disk nor save to it.
  const removal = beginWorkspacePathMove(path)
  try {
    await files.delete!(path, { state }).then(requireSuccess, (error: unknown) => {
      // Somebody else was quicker.
      if (!isFileSystemError(error) || error.reason !== 'not-found') throw error
    })
    // Another server may have a file at this path, with unsaved text.
    if (!runtime.isCurrent()) return null
    // In this order: a tab that closes asks about unsaved text, and saving that would bring the file back.
    dropFileDraftsWithin(path)
    closeTabsWithin(path)
  } catch (error) {
    return isChangedMeanwhile(error) ? translateNow('dialog.common.hasChanged') : describeOrExcuse(error)
  } finally {
    removal.abort()
  }
  const tabs = useFilesViewTabsStore.getState()
  tabs.removeOpenPathsByPrefix(scope.root, path)
  tabs.removeExpandedPathsByPrefix(scope.root, path)
  await showChanges(scope, parentDirectory(path) ?? scope.root)
  return null
}

function closeTabsWithin(path: string): void {
  const { contextPanelByDirectory, closeContextPanelTabs } = useUIStore.getState()
  for (const [directory, { tabs }] of Object.entries(contextPanelByDirectory)) {
    const closed = tabs.filter((tab) => isFileTab(tab) && isPathWithin(tab.targetPath, path))
    if (closed.length > 0)
      closeContextPanelTabs(
        directory,
        closed.map(({ id }) => id),
      )
  }
}

/** Where a dragged file or folder would go; null when it is there already, or can't go there. */
export function findMoveTarget(dragged: TreeNode, folder: string): string | null {
  if (parentDirectory(dragged.path) === folder) return null
  return dragged.type === 'directory' && isPathWithin(folder, dragged.path) ? null : folder
}

/** Asks first, unless the user has switched that off: a slip of the mouse is enough to move a folder. */
export async function moveNode(files: FilesApi, scope: TreeScope, { path, name }: TreeNode, folder: string): Promise<void> {
  const runtime = captureRuntime()
  const from = parentDirectory(path) ?? scope.root
  const isConfirmed =
    !useUIStore.getState().confirmFileTreeMove ||
    (await confirmQuestion.ask({
      title: translateNow('sidebarFilesTree.dialog.move.title', { name }),
      message: translateNow('sidebarFilesTree.dialog.move.description', {
        from: nameFolder(scope.root, from),
        to: nameFolder(scope.root, folder),
      }),
      action: translateNow('sidebarFilesTree.dialog.move.action'),
    }))
  if (!isConfirmed || !runtime.isCurrent()) return
  const outcome = await moveWorkspacePath(files, path, joinPath(folder, name))
  if (outcome.status !== 'moved') {
    const description =
      outcome.status === 'failed'
        ? outcome.reason
        : outcome.status === 'unsaved'
          ? showUnsaved(scope, outcome.path)
          : describeConflict(scope, joinPath(folder, name))
    toast.error(translateNow('sidebarFilesTree.toast.moveFailed', { name }), { description })
  }
  await showChanges(scope, from, folder)
}
