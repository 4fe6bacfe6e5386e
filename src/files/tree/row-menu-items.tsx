/*
 * Draws the menu entries for one row of the tree and runs what they stand for. Which entries
 * appear depends on the kind of node, on where the server runs and on which optional methods the
 * file access offers. Renaming, creating and deleting only open a dialog through `actions`, and
 * uploading asks it to pick files. Revealing, opening, copying and downloading run here and report
 * with toasts.
 */
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { isRecord } from '../../lib/is-record'
import { relativePath } from '../../lib/paths'
import { invokeDesktopCommand, isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { isServerOnThisDevice } from '../../runtime/server-place'
import { describeFailure } from '../../sessions/describe-failure'
import { copyText } from '../../ui/copy-text'
import { Icon, type IconName } from '../../ui/icons/icon'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { toast } from '../../ui/toast'
import type { TreeActions } from './tree-actions'
import type { TreeNode } from './tree-rows'

/** What can be done with a file or folder. */
export function RowMenuItems({ node, actions }: { node: TreeNode; actions: TreeActions }) {
  const { t } = useI18n()
  const { root, files, openDialog } = actions
  // `rename` and `remove` are only tested for being there. `revealPath` and `downloadFile` are
  // called without `files` in front, so they must not rely on `this`.
  const { rename, delete: remove, uploadFile, downloadFile, revealPath } = files ?? {}
  // The files of an isolated space lie on no disk that other programs see.
  const isHere = isServerOnThisDevice() && spaceIdOfDirectory(node.path) === null
  // A rejected call becomes null and so ends in the same toast as an answer without success.
  const reveal = async () => {
    const answer = await revealPath?.(node.path).catch(() => null)
    if (!answer?.success) toast.error(t('sidebarFilesTree.toast.notRevealed'))
  }
  // The answer has no type to rely on, so nothing short of `opened: true` counts as success.
  const openOutside = async () => {
    const answer = await invokeDesktopCommand('desktop_open_path', { path: node.path }).catch(() => null)
    if (!isRecord(answer) || answer.opened !== true) toast.error(t('sidebarFilesTree.toast.notOpened'))
  }
  const copy = async (path: string) => {
    if (await copyText(path)) toast.success(t('sidebarFilesTree.toast.pathCopied'))
  }
  // Nothing waits for the download, so its failure has to be caught here. Without `downloadFile`
  // the whole chain is skipped, `catch` included.
  const download = () => {
    downloadFile?.(node.path).catch((error: unknown) => {
      toast.error(t('sidebarFilesTree.toast.downloadFailed'), { description: describeFailure(error) })
    })
  }
  // Each separator is drawn together with its group, so none is left over when the group is
  // missing. In a folder's group the new folder entry needs no optional method, so that group is
  // never empty.
  return (
    <>
      {rename && <Item icon="edit" text={t('sidebarFilesTree.menu.rename')} run={() => openDialog('rename', node)} />}
      <Item icon="file-copy" text={t('sidebarFilesTree.menu.copyPath')} run={() => void copy(node.path)} />
      <Item icon="file-copy" text={t('sidebarFilesTree.menu.copyRelativePath')} run={() => void copy(relativePath(node.path, root))} />
      {isHere && revealPath && <Item icon="folder-received" text={t('sidebarFilesTree.menu.reveal')} run={() => void reveal()} />}
      {isHere && node.type === 'file' && isDesktopLocalRuntime() && (
        <Item icon="external-link" text={t('sidebarFilesTree.menu.openOutside')} run={() => void openOutside()} />
      )}
      {node.type === 'file' && downloadFile && <Item icon="download" text={t('sidebarFilesTree.menu.download')} run={download} />}
      {node.type === 'directory' && (
        <>
          <DropdownMenuSeparator />
          {uploadFile && <Item icon="file-add" text={t('sidebarFilesTree.menu.newFile')} run={() => openDialog('createFile', node)} />}
          <Item icon="folder-add" text={t('sidebarFilesTree.menu.newFolder')} run={() => openDialog('createFolder', node)} />
          {uploadFile && <Item icon="upload-2" text={t('sidebarFilesTree.menu.uploadFiles')} run={() => actions.pickFiles(node.path)} />}
        </>
      )}
      {remove && (
        <>
          <DropdownMenuSeparator />
          <Item icon="delete-bin" text={t('sidebarFilesTree.menu.delete')} isDestructive run={() => openDialog('delete', node)} />
        </>
      )}
    </>
  )
}

/**
 * `isDestructive` changes the look and nothing else.
 */
function Item({ icon, text, isDestructive, run }: { icon: IconName; text: string; isDestructive?: boolean; run(): void }) {
  return (
    <DropdownMenuItem variant={isDestructive ? 'destructive' : 'default'} onSelect={run}>
      <Icon name={icon} />
      {text}
    </DropdownMenuItem>
  )
}
