/*
 * Lists the folders of one scope as menu items and files the given sessions into the chosen one,
 * into a new one, or out of their folders. It subscribes to the folders map, so the items and
 * check marks follow changes while the menu is open. Two ranges are at work: folders are offered
 * from scopeKey alone, while filing and unfiling are told of all scopeKeys.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { useSessionFoldersStore } from '../../../sessions/folders/session-folders-store'
import { Icon } from '../../../ui/icons/icon'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../ui/popups/dropdown-menu'
import { fileSessions, fileSessionsInNewFolder, listFolders, unfileSessions } from '../moving/folder-moves'

type FolderMenuItemsProps = {
  sessionIds: readonly string[]
  /** The scope of the group in which all these sessions show. Folders of another one would not hold them. */
  scopeKey: string
  /** All of the project. */
  scopeKeys: readonly string[]
}

/** The folders that sessions can go into. Choosing the one that holds them all takes them out. */
export function FolderMenuItems({ sessionIds, scopeKey, scopeKeys }: FolderMenuItemsProps) {
  const { t } = useI18n()
  const foldersMap = useSessionFoldersStore((state) => state.foldersMap)
  const entries = listFolders(foldersMap, [scopeKey])
  // Searches every scope of the project, so a session that sits in a folder not listed here can
  // still be taken out. One filed session out of many is enough.
  const isAnyFiled = listFolders(foldersMap, scopeKeys).some(({ folder }) => sessionIds.some((id) => folder.sessionIds.includes(id)))
  const unfile = () => unfileSessions(sessionIds, scopeKeys)
  return (
    <>
      {entries.length === 0 && <DropdownMenuItem disabled>{t('sessions.sidebar.folders.none')}</DropdownMenuItem>}
      {entries.map(({ folder }) => {
        // For sessions a and b, a folder with a alone gives false, and choosing it files both; a
        // folder with a, b and c gives true, and choosing it unfiles both. An empty selection
        // would count as held by every folder.
        const holdsAll = sessionIds.every((id) => folder.sessionIds.includes(id))
        return (
          <DropdownMenuItem
            key={folder.id}
            aria-current={holdsAll || undefined}
            onSelect={holdsAll ? unfile : () => fileSessions(sessionIds, { scopeKey, folderId: folder.id }, scopeKeys)}
          >
            <Icon name="folder" />
            <bdi className="max-w-56 grow truncate">{folder.name}</bdi>
            {holdsAll && <Icon name="check" />}
          </DropdownMenuItem>
        )
      })}
      <DropdownMenuSeparator />
      <DropdownMenuItem onSelect={() => fileSessionsInNewFolder(sessionIds, scopeKey, scopeKeys)}>
        <Icon name="add" />
        {t('sessions.sidebar.folders.newFolderEllipsis')}
      </DropdownMenuItem>
      {isAnyFiled && (
        <DropdownMenuItem variant="destructive" onSelect={unfile}>
          <Icon name="close" />
          {t('sessions.sidebar.folders.removeFromFolder')}
        </DropdownMenuItem>
      )}
    </>
  )
}
