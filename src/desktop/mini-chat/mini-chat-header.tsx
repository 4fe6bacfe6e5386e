/*
 * Draws the bar at the top of a window that holds a single chat, with a session switcher, a
 * context meter, a pin and a button that moves the chat to the main window. The title, folder and
 * branch are derived from the shared stores on each render. Pinning and moving go through commands
 * to the desktop shell, and their outcome comes back as local state or as a toast.
 */
import { useEffect, useState } from 'react'
import { useDirectoryBranch } from '../../git/state/use-branches'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay, normalizePath, pathBaseName } from '../../lib/paths'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { readHostGlobal } from '../../runtime/host-globals'
import { operatingSystem } from '../../runtime/platform'
import { isRecord } from '../../lib/is-record'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { WindowControlsSlot } from '../../shell/window-controls-slot'
import { SessionSwitcher } from '../../sidebar/header/session-switcher'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { lateView } from '../../ui/late-view'
import { toast } from '../../ui/toast'
import { openInMainWindow } from './hand-over'

/**
 * The dynamic import keeps the code of the meter out of what the header needs to load first.
 */
const ContextMeter = lateView(() => import('../../usage/context/context-meter').then((module) => module.ContextMeter))

/** The title bar of a small window: what is shown, where it works, and the way to the main window. */
export function MiniChatHeader() {
  const { t } = useI18n()
  const { title, location, branch } = useShownPlace()
  const [isLeaving, setLeaving] = useState(false)
  const leave = async () => {
    // The hand-over can wait up to 15 seconds for messages and attachments that are still on their
    // way. The button is disabled meanwhile, so that a second press can't start another one.
    setLeaving(true)
    const outcome = await openInMainWindow()
    setLeaving(false)
    // Both outcomes leave the window open, so the user has to be told. After 'done' the window has
    // been asked to close, and nothing is said.
    if (outcome === 'sending') toast.warning(t('miniChat.actions.stillSending'))
    if (outcome === 'failed') toast.error(t('miniChat.actions.openMainFailed'))
  }
  // The whole bar drags the window. Buttons are taken out of that region, as they would get no
  // clicks inside it.
  return (
    <header
      className={mergeClassNames(
        'app-region-drag flex shrink-0 items-center gap-0.5 border-b pr-2 pl-[calc(0.5rem+var(--mv-wco-left-inset,0px))] [&_button]:[-webkit-app-region:no-drag]',
        'has-[>[data-in-corner]]:pr-0 *:data-in-corner:h-full',
        headerHeight(),
      )}
    >
      <WindowControlsSlot side="start" />
      <SessionSwitcher>
        <button
          type="button"
          aria-label={t('sessions.switcher.openAria')}
          className="flex min-w-0 flex-col rounded-md px-2 py-0.5 text-start hover:bg-hover data-popup-open:bg-hover"
        >
          <span dir="auto" className="flex max-w-full items-center gap-1 font-medium">
            <span className="truncate">{title}</span>
            <Icon name="arrow-down-s" className="size-3.5 shrink-0 text-muted-foreground" />
          </span>
          {location && (
            <span className="flex max-w-full items-center gap-1 text-meta text-muted-foreground">
              <bdi className="max-w-full shrink-0 truncate">{location}</bdi>
              {branch && (
                <>
                  <Icon name="git-branch" className="size-3 shrink-0" />
                  <bdi className="truncate">{branch}</bdi>
                </>
              )}
            </span>
          )}
        </button>
      </SessionSwitcher>
      <span className="grow" />
      <ContextMeter />
      <PinButton />
      <IconButton icon="external-link" label={t('miniChat.actions.openMain')} disabled={isLeaving} onClick={() => void leave()} />
      <WindowControlsSlot side="end" />
    </header>
  )
}

/** On a Mac the system puts its buttons in the middle of a bar that is higher before version 26. */
function headerHeight(): string {
  // A version that is missing or no number becomes 0, which leads to the ordinary height below.
  const version = Number(readHostGlobal('__MORVALEN_MACOS_MAJOR__')) || 0
  if (operatingSystem() !== 'darwin' || version <= 0) return 'h-12'
  // For example, version 26 gets h-11 and version 15 the higher h-14.
  return version >= 26 ? 'h-11' : 'h-14'
}

/**
 * Reads each store through a narrow selector, so that the header is drawn again only when
 * something it shows or derives from has changed.
 */
function useShownPlace() {
  const { t } = useI18n()
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const isChatDraft = useSessionUiStore(({ newSessionDraft: draft }) => draft.open && draft.target === 'chat')
  const session = useGlobalSessions(({ entityById }) => entityById.get(sessionId ?? ''))
  const directory = normalizePath(useChatDirectory())
  const home = useDirectoryStore((state) => state.homeDirectory)
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  // A chat without a project is either a draft aimed at chats or a session in one of the chat
  // directories. For both the location stays empty, which also hides the branch, since the header
  // draws it only beside a location.
  const isChat = isChatDraft || isInChatDirectory(directory)
  // Null in place of the directory, because a chat has no branch to show.
  const branch = useDirectoryBranch(isChat ? null : directory)
  const project = findProjectForDirectory(projects, worktrees, directory)?.project
  // A project goes by its label, or by the last part of its path if the label is missing or blank.
  // A directory that belongs to no project is shown as a path.
  const place = project ? project.label?.trim() || pathBaseName(project.path) : formatPathForDisplay(directory, home)
  // The title uses || so that a blank one also falls back: three spaces are trimmed to nothing and
  // give way to the general text. Git says HEAD where no branch is checked out, so that is not
  // shown as a name.
  return {
    title: session?.title?.trim() || t(sessionId ? 'miniChat.header.session' : 'miniChat.header.newSession'),
    location: isChat ? '' : place,
    branch: branch === 'HEAD' ? null : branch,
  }
}

function PinButton() {
  const { t } = useI18n()
  // Shown as pinned until the shell answers, and it stays so if the question fails or the answer
  // has another form.
  const [isPinned, setPinned] = useState(true)
  useEffect(() => {
    // Cleared when the button goes away, so that a late answer no longer sets its state.
    let isCurrent = true
    invokeDesktopCommand('desktop_get_window_pinned').then(
      (answer) => {
        if (isCurrent && isRecord(answer) && typeof answer.pinned === 'boolean') setPinned(answer.pinned)
      },
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [])
  const change = () => {
    // The icon changes at once, without waiting for the shell. Within this call isPinned keeps its
    // old value: pressing while pinned shows and sends false, and a failure puts true back.
    setPinned(!isPinned)
    invokeDesktopCommand('desktop_set_window_pinned', { pinned: !isPinned }).catch(() => setPinned(isPinned))
  }
  return (
    <IconButton
      icon={isPinned ? 'pushpin-2-fill' : 'pushpin-2'}
      label={t(isPinned ? 'miniChat.actions.unpin' : 'miniChat.actions.pin')}
      aria-pressed={isPinned}
      onClick={change}
    />
  )
}
