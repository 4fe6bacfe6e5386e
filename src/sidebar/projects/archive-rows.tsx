import { useEffectEvent, useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'
import { mergeClassNames } from '../../ui/class-names'
import { IconButton } from '../../ui/icon-button'
import { sidebarDialogRequests } from '../dialogs/dialog-requests'
import { recoverFocus, type FindFocus } from '../rows/row-focus'
import { restoreSession, showSession, titleOf } from '../rows/session-actions'
import { archiveDirectoryOf, type Archive } from './archive-list'

// The two lists of the archive: folders and sessions. Each entry is a list item that begins with its main button.

export const findFirstArchived: FindFocus = () => document.querySelector<HTMLElement>('[data-archived-session] > button')

const mainButton = 'flex min-w-0 grow items-center gap-2 rounded-md px-2 text-start -outline-offset-2'

function stepByArrow(event: KeyboardEvent<HTMLElement>): void {
  const { previousElementSibling: above, nextElementSibling: below } = event.currentTarget
  const neighbour = { ArrowUp: above, ArrowDown: below }[event.key]
  if (!neighbour) return
  event.preventDefault()
  neighbour.querySelector('button')?.focus()
}

function usePlaceLabel(): (directory: string) => string {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  return (directory) => (directory ? formatPathForDisplay(directory, home) : t('sessions.archivePage.otherProjects'))
}

/** Worktrees and chats lie deep in one folder: it is the end of a path that tells them apart, so the middle gives way. */
function Place({ label }: { label: string }) {
  const cut = Math.max(0, label.lastIndexOf('/'))
  return (
    <span dir="ltr" className="flex w-fit max-w-full">
      <span className="min-w-0 truncate">{label.slice(0, cut)}</span>
      <span className="max-w-full shrink-0 truncate">{label.slice(cut)}</span>
    </span>
  )
}

type ArchiveFoldersProps = { archive: Archive; selected: string | null; onSelect(directory: string | null): void; findFocus: FindFocus }

export function ArchiveFolders({ archive, selected, onSelect, findFocus }: ArchiveFoldersProps) {
  const { t } = useI18n()
  const labelOf = usePlaceLabel()
  const entry = (directory: string | null, count: number, label: ReactNode, action?: ReactNode) => (
    <li
      key={directory ?? 'all'}
      className={mergeClassNames(
        'group flex h-8 items-center rounded-md pointer-coarse:h-touch',
        directory === selected ? 'bg-selection text-selection-foreground' : 'text-muted-foreground hover:bg-hover active:bg-active',
        action ? 'pe-0.5' : 'pe-7.5',
      )}
      onKeyDown={stepByArrow}
    >
      <button
        type="button"
        title={directory ?? undefined}
        aria-current={directory === selected}
        className={mergeClassNames(mainButton, 'h-full')}
        onClick={() => onSelect(directory)}
      >
        <span className="min-w-0 grow">{label}</span>
        <span className="text-micro tabular-nums">{count}</span>
      </button>
      {action}
    </li>
  )
  return (
    <ul aria-label={t('sessions.archivePage.directories')} className="w-1/3 max-w-64 min-w-44 overflow-y-auto pb-2 @max-md:hidden">
      {entry(null, archive.sessions.length, t('sessions.archivePage.allDirectories'))}
      {archive.groups.map(({ directory, sessions }) => entry(
        directory,
        sessions.length,
        <Place label={labelOf(directory)} />,
        <IconButton
          icon="delete-bin"
          label={t('sessions.archivePage.deleteProject')}
          aria-label={t('sessions.archivePage.deleteProjectAria', { label: labelOf(directory) })}
          className="pointer-fine:not-group-hover:not-group-focus-within:opacity-0"
          onClick={() => sidebarDialogRequests.requestDelete({ sessions, mode: 'session', findFocus })}
        />,
      ))}
    </ul>
  )
}

export function ArchivedRow({ session, findFocus }: { session: SessionRecord; findFocus: FindFocus }) {
  const { t } = useI18n()
  const labelOf = usePlaceLabel()
  const { time } = session
  const title = titleOf(session)

  // A restored row goes, and the keyboard must not lose its place with it.
  const rowRef = useRef<HTMLLIElement>(null)
  const handOnFocus = useEffectEvent((neighbour: Element | null) => {
    recoverFocus(() => (neighbour?.isConnected ? neighbour.querySelector('button') : findFocus()))
  })
  useLayoutEffect(() => {
    const row = rowRef.current
    return () => {
      if (row?.contains(document.activeElement)) handOnFocus(row.nextElementSibling ?? row.previousElementSibling)
    }
  }, [])

  return (
    <li
      ref={rowRef}
      data-archived-session
      className="flex items-center rounded-md pe-1 hover:bg-hover active:bg-active"
      onKeyDown={stepByArrow}
    >
      <button type="button" className={mergeClassNames(mainButton, 'py-1.5')} onClick={() => showSession(session)}>
        <span className="min-w-0 grow">
          <bdi className="block w-fit max-w-full truncate">{title}</bdi>
          <span className="block text-meta text-muted-foreground">
            <Place label={labelOf(archiveDirectoryOf(session))} />
          </span>
        </span>
        <bdi className="shrink-0 text-meta text-muted-foreground tabular-nums">
          {formatRelativeTimeShort(time.archived || time.updated || time.created)}
        </bdi>
      </button>
      <IconButton
        icon="inbox-unarchive"
        label={t('sessions.archivePage.restore')}
        aria-label={t('sessions.archivePage.restoreSessionAria', { title })}
        className="pointer-coarse:size-10"
        onClick={() => void restoreSession(session.id)}
      />
    </li>
  )
}
