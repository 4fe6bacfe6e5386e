/*
 * Draws the archive as two lists, one of folders with their counts and one of session rows, and
 * names the place of each session in words. Both lists take their labels from the same hook, which
 * tells spaces, chats, worktrees and plain paths apart. Their entries share a second hook that
 * passes the keyboard focus to a neighbour when an entry disappears, be it through a restore, a
 * deletion or a change elsewhere. `findFocus` comes from the page and is the last resort when no
 * neighbour is left.
 */
import { useEffectEvent, useLayoutEffect, useRef, type ReactNode, type RefObject } from 'react'
import { spaceDirectory, spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay, isPathWithin, normalizePath, pathBaseName } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { chatDirectoryRootOf } from '../../sessions/directories/chat-directories'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { resolveSessionDirectory } from '../../sync/session-records'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'
import { useDeletedSpace, useDeletedSpaces } from '../../sessions/spaces/deleted-spaces'
import { useSessionSpaces } from '../../sessions/spaces/session-spaces'
import { mergeClassNames } from '../../ui/class-names'
import { findFirstHalf } from '../../ui/double-click'
import { IconButton } from '../../ui/icon-button'
import { moveThroughRows } from '../../ui/row-keys'
import { requestBulkRemoval } from '../dialogs/ask-first'
import { recoverFocus, type FindFocus } from '../../ui/row-focus'
import { restoreSession } from '../rows/restore-session'
import { showSession, titleOf } from '../rows/session-actions'
import { archiveDirectoryOf, type Archive } from './archive-list'

// The two lists of the archive: folders and sessions. Each entry is a list item that begins with its main button.

export const findFirstArchived: FindFocus = () => document.querySelector<HTMLElement>('[data-archived-session] > button')

const mainButton = 'flex min-w-0 grow items-center gap-2 rounded-md px-2 text-start -outline-offset-2'

/**
 * Returns a function, so that the hooks run once per component while labels can be made for many
 * sessions in a loop. The cases are tried in order and the first match wins, from the most
 * specific, a space, down to the plain path.
 */
function usePlaceLabel(): (session: SessionRecord) => string {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const deletedSpaces = useDeletedSpaces((state) => state.spaces)
  const spaces = useSessionSpaces((state) => state.spaces)
  return (session) => {
    const directory = archiveDirectoryOf(session)
    const spaceId = spaceIdOfDirectory(directory)
    // A deleted space is looked up by the directory that belongs to its id, a kept one by the id
    // itself. The deleted one is tried first, so a space found in both gets the label for deleted
    // ones.
    const space = spaceId && deletedSpaces[spaceDirectory(spaceId)]
    if (space) return t('sessions.archivePage.deletedSpace', { name: space.name })
    const kept = spaceId && spaces.find(({ id }) => id === spaceId)
    if (kept) return `${pathBaseName(kept.projectDirectory)} · ${kept.name}`
    // Has to come before the cases below, which need a path to say something.
    if (!directory) return t('sessions.archivePage.otherProjects')
    // Asks with the session's own directory, since `directory` has by now been replaced by the
    // common root of the chats.
    if (chatDirectoryRootOf(resolveSessionDirectory(session))) return t('sessions.sidebar.activity.chats')
    // Worktrees lie wherever the server keeps them. Their project and their own name say more.
    const root = normalizePath(session.project?.worktree)
    // With the project at /home/u/app, a session in /srv/trees/fix reads "app · fix", while one in
    // /home/u/app/docs shows its path. Without a known root the path is shown as well.
    const isWorktree = root !== '' && !isPathWithin(directory, root)
    return isWorktree ? `${pathBaseName(root)} · ${pathBaseName(directory)}` : formatPathForDisplay(directory, home)
  }
}

/** The end of a path tells it from others, so the middle gives way. A start as short as "~" stays: without it the rest would begin at the root. */
function Place({ label }: { label: string }) {
  const slash = label.lastIndexOf('/')
  // "~/code/app" has its last slash at 6 and splits into "~/code", which may be truncated, and
  // "/app", which keeps its width as long as there is room. "~/app" has it at 1, so `cut` is 0 and
  // the label stays in one piece. So does a label without a slash, where the index is -1.
  const cut = slash > 1 ? slash : 0
  return (
    <span dir="ltr" className="flex w-fit max-w-full">
      {cut > 0 && <span className="min-w-[1em] truncate">{label.slice(0, cut)}</span>}
      <span className={`shrink-0 truncate ${cut > 0 ? 'max-w-[calc(100%-1em)]' : 'max-w-full'}`}>{label.slice(cut)}</span>
    </span>
  )
}

/** For an entry that is about to go. `place`: of the button that gets the focus. */
function rememberNeighbour(entry: Element, findFocus: FindFocus, place = 0): FindFocus {
  // Picked while the entry is still in the list, because a removed element has no siblings. The
  // returned function runs later and checks `isConnected`, as the neighbour may have gone in the
  // same batch.
  const neighbour = entry.nextElementSibling ?? entry.previousElementSibling
  return () => (neighbour?.isConnected ? neighbour.querySelectorAll('button')[place]! : findFocus())
}

/** An entry may go while the keyboard is in it, and must not take its place along. */
function useEntry(findFocus: FindFocus, staysAtButton = false): RefObject<HTMLLIElement | null> {
  const entryRef = useRef<HTMLLIElement>(null)
  // An effect event sees the `findFocus` of the latest render without being a dependency.
  // Otherwise the effect below would clean up on renders that give a new function, and would move
  // the focus although the entry stays.
  const handOnFocus = useEffectEvent((entry: Element) => {
    // Whoever restores one after the other stays at that button.
    const place = staysAtButton ? [...entry.querySelectorAll('button')].findIndex((button) => button === document.activeElement) : 0
    recoverFocus(rememberNeighbour(entry, findFocus, place))
  })
  // The cleanup of a layout effect runs before React takes the element out of the document, so the
  // focus and the siblings can still be read. In a passive effect both would be lost by then. The
  // element is kept in a local because the ref may be cleared at that time.
  useLayoutEffect(() => {
    const entry = entryRef.current
    return () => {
      if (entry?.contains(document.activeElement)) handOnFocus(entry)
    }
  }, [])
  return entryRef
}

type ArchiveFoldersProps = { archive: Archive; selected: string | null; onSelect(directory: string | null): void; findFocus: FindFocus }

/** They lie over the start of the sessions' column, which so scrolls from the blank beside and below them, too. */
export function ArchiveFolders({ archive, ...shared }: ArchiveFoldersProps) {
  const { t } = useI18n()
  // A folder is labelled through its first session. `sessions[0]!` holds because `buildArchive`
  // creates a group only when it has a session to put in.
  const labelOf = usePlaceLabel()
  return (
    <ul
      aria-label={t('sessions.archivePage.directories')}
      className="absolute start-[calc(var(--mv-page-edge)-0.5rem)] top-0 max-h-full w-(--folders) overflow-y-auto pb-2 @max-md:hidden"
      onKeyDown={moveThroughRows}
    >
      <ArchiveFolder {...shared} directory={null} count={archive.sessions.length}>
        {t('sessions.archivePage.allDirectories')}
      </ArchiveFolder>
      {archive.groups.map(({ directory, sessions }) => (
        <ArchiveFolder
          key={directory}
          {...shared}
          directory={directory}
          count={sessions.length}
          action={
            <IconButton
              icon="delete-bin"
              label={t('sessions.archivePage.deleteProject')}
              aria-label={t('sessions.archivePage.deleteProjectAria', { label: labelOf(sessions[0]!) })}
              className="pointer-fine:not-group-hover:not-group-focus-within:opacity-0"
              onClick={({ currentTarget }) =>
                requestBulkRemoval(
                  'delete',
                  sessions.map(({ id }) => id),
                  rememberNeighbour(currentTarget.closest('li')!, shared.findFocus),
                )
              }
            />
          }
        >
          <Place label={labelOf(sessions[0]!)} />
        </ArchiveFolder>
      ))}
    </ul>
  )
}

type ArchiveFolderProps = Omit<ArchiveFoldersProps, 'archive'> & {
  /**
   * Null stands for the entry of all folders, while an empty string is the group of sessions
   * without a directory. The two must not be mixed up, hence the strict comparison with
   * `selected`.
   */
  directory: string | null
  count: number
  /**
   * The entry for all folders has none and gets a wider padding at its end instead.
   */
  action?: ReactNode
  children: ReactNode
}

function ArchiveFolder({ directory, count, action, children, selected, onSelect, findFocus }: ArchiveFolderProps) {
  return (
    <li
      ref={useEntry(findFocus)}
      className={mergeClassNames(
        'group flex h-8 items-center rounded-md pointer-coarse:h-touch',
        directory === selected ? 'bg-selection text-selection-foreground' : 'text-muted-foreground hover:bg-hover active:bg-active',
        action ? 'pe-0.5' : 'pe-7.5',
      )}
    >
      <button
        type="button"
        data-row-main
        title={directory ?? undefined}
        aria-current={directory === selected}
        className={mergeClassNames(mainButton, 'h-full')}
        onClick={() => onSelect(directory)}
      >
        <span className="min-w-0 grow">{children}</span>
        <span className="text-micro tabular-nums">{count}</span>
      </button>
      {action}
    </li>
  )
}

export function ArchivedRow({ session, findFocus }: { session: SessionRecord; findFocus: FindFocus }) {
  const { t } = useI18n()
  const labelOf = usePlaceLabel()
  // A session from a deleted space can still be opened from here, but gets no button to restore
  // it.
  const isReadOnly = useDeletedSpace(archiveDirectoryOf(session)) !== undefined
  // The row shows the first of archived, updated and created that is set. `||` passes over a 0 as
  // well as a missing value.
  const { time } = session
  const title = titleOf(session)

  return (
    <li ref={useEntry(findFocus, true)} data-archived-session className="flex items-center rounded-md pe-1 hover:bg-hover active:bg-active">
      <button type="button" data-row-main className={mergeClassNames(mainButton, 'py-1.5')} onClick={() => showSession(session)}>
        <span className="min-w-0 grow">
          <bdi className="block w-fit max-w-full truncate">{title}</bdi>
          <span className="block text-meta text-muted-foreground">
            <Place label={labelOf(session)} />
          </span>
        </span>
        <bdi className="shrink-0 text-meta text-muted-foreground tabular-nums">
          {formatRelativeTimeShort(time.archived || time.updated || time.created)}
        </bdi>
      </button>
      {!isReadOnly && (
        <IconButton
          icon="inbox-unarchive"
          label={t('sessions.archivePage.restore')}
          aria-label={t('sessions.archivePage.restoreSessionAria', { title })}
          className="pointer-coarse:size-touch"
          // The second half of a double click meets the row that has moved up.
          onClick={(event) => !findFirstHalf(event) && void restoreSession(session)}
        />
      )}
    </li>
  )
}
