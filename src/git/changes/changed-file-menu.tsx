/*
 * Shows the actions for one changed file at the place where its menu was asked for. The caller
 * owns the target: null closes the menu, while the last one shown goes on filling it. Which items
 * appear depends on the group the file was listed in, on whether it is a nested repository and on
 * whether it is deleted there. The actions themselves are done by the modules for changes, merging
 * and the index queue.
 */
import type { ChangedFile } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { changedFileBasename } from '../../lib/paths'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { useUIStore } from '../../shell/ui-store'
import { copyText } from '../../ui/copy-text'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { toast } from '../../ui/toast'
import { useLastShown } from '../../ui/use-last-shown'
import { chooseSide, useSideName } from '../merging/choose-side'
import { SideItems } from '../merging/side-items'
import { nameFile, useRepositoryPlace } from '../state/repository-place'
import { findChangedFile, markResolved, resolveAsItIs, revertFiles } from './change-files'
import type { ViewedFile } from './changes-rows'
import { moveIndexPaths } from './index-queue'

/** A file whose menu is open, and where. */
export type FileMenuTarget = {
  file: ChangedFile
  group: ViewedFile['group']
  /**
   * Searched for its main button when the menu closes, so that the focus can return there.
   */
  row: Element
  /**
   * Something with a mere rectangle will do, so the menu can also open at a point where no element
   * is.
   */
  anchor: Element | { getBoundingClientRect(): DOMRect }
}

type ChangedFileMenuProps = { directory: string; target: FileMenuTarget | null; onClose: () => void }

/** The context menu of a changed file. */
export function ChangedFileMenu({ directory, target, onClose }: ChangedFileMenuProps) {
  const shown = useLastShown(target)
  if (!shown) return null
  // When an item has opened a dialog, `false` leaves the focus in it. The selector matches the end
  // of the role, so `alertdialog` counts as well as `dialog`.
  const findFocus = () =>
    document.activeElement?.closest('[role$="dialog"]') ? false : shown.row.querySelector<HTMLElement>('[data-row-main]')
  return (
    <DropdownMenu open={target !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DropdownMenuContent anchor={shown.anchor} align="start" finalFocus={findFocus} className="min-w-48">
        <Items directory={directory} {...shown} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * A component of its own, so that its hooks run only once there is a file to show.
 */
function Items({ directory, file, group }: FileMenuTarget & { directory: string }) {
  const { t } = useI18n()
  const { path, nested } = file
  // A file can have one letter for the index and another for the working folder. With `M` in the
  // index and `D` in the folder, it counts as deleted in the working group but not in the staged
  // one.
  const isDeleted = (group === 'staged' ? file.index : file.working_dir) === 'D'
  // The file opens in the panel of the chat's folder, which may be another than the repository's
  // folder.
  const panelDirectory = useChatDirectory() ?? directory
  const sides = { current: useSideName(directory, 'current'), incoming: useSideName(directory, 'incoming') }
  const open = async () => useUIStore.getState().openContextFile(panelDirectory, await findChangedFile(directory, path))
  // Known before the click: Safari copies nothing once that has waited for an answer.
  const repository = useRepositoryPlace(directory, true)
  // Empty until the repository's place is known. Both copy items are disabled that long, which is
  // what makes `names!` hold in them.
  const names = repository && nameFile(repository, path)
  const copy = async (text: string) => {
    if (await copyText(text)) toast.success(t('sidebarFilesTree.toast.pathCopied'))
  }
  // A conflict goes through `markResolved`, which may ask first; the other groups go straight to
  // the index queue. The sign and the label below follow the same three cases.
  const move = () =>
    group === 'conflicts'
      ? // Both sides stand beside this.
        void markResolved(directory, file, () => void resolveAsItIs(directory, path))
      : moveIndexPaths(directory, [path], group === 'staged' ? 'unstage' : 'stage')
  // `as const` keeps the exact words, so the key that is put together from them stays a known one
  // for `t`. A new group needs an entry here.
  const moveText = ({ conflicts: 'solvedAria', staged: 'unstageFileAria', working: 'stageFileAria' } as const)[group]
  return (
    <>
      {nested !== 'repository' && !file.isEmpty && (
        <DropdownMenuItem onSelect={move}>
          <Icon name={group === 'staged' ? 'subtract' : group === 'working' ? 'add' : 'check'} />
          {t(`gitView.changes.${moveText}`, { path: changedFileBasename(path) })}
        </DropdownMenuItem>
      )}
      {group === 'conflicts' && <SideItems file={file} names={sides} onChoose={(side) => void chooseSide(directory, file, side)} />}
      {!nested && !isDeleted && (
        <DropdownMenuItem onSelect={() => void open()}>
          <Icon name="file-edit" />
          {t('gitView.changes.openFile')}
        </DropdownMenuItem>
      )}
      <DropdownMenuItem disabled={!names} onSelect={() => void copy(names!.place)}>
        <Icon name="file-copy" />
        {t('sidebarFilesTree.menu.copyPath')}
      </DropdownMenuItem>
      <DropdownMenuItem disabled={!names} onSelect={() => void copy(names!.label)}>
        <Icon name="file-copy" />
        {t('sidebarFilesTree.menu.copyRelativePath')}
      </DropdownMenuItem>
      {group === 'working' && !nested && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem variant="destructive" onSelect={() => void revertFiles(directory, [file])}>
            <Icon name="arrow-go-back" />
            {t('gitView.changes.revertFileConfirm')}…
          </DropdownMenuItem>
        </>
      )}
    </>
  )
}
