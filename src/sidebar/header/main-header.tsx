/*
 * Draws the bar over the chat and keeps the tabs in step with the current session. `hasTabs` picks
 * between the tab strip and a single title that opens the session switcher. Tabs and menus get the
 * same two commands, which only set state here; that state then shows the rename field or the
 * dialog for moving a chat. The current session is renamed in the bar itself, another one that a
 * shortcut means in a dialog. Branch and account are small components that hide themselves when
 * they have nothing to show.
 */
import { useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { useDirectoryBranch } from '../../git/state/use-branches'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { isVSCodeWebView } from '../../runtime/platform'
import { getMultiRunIndex } from '../../sessions/attempts/run-index'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { findChatOf } from '../../sessions/drafts/content-place'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { isArchived } from '../../sessions/lists/session-lists'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useSessionTabsStore } from '../../sessions/lists/session-tabs-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { BranchIcon, describePull } from '../../kit/rows/branch-icon'
import { showPull, useBranchPull } from '../../shell/branch-pulls'
import { useRailFacts } from '../../shell/context-panel/rail-facts-store'
import { shortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { toggleWorkStatus, useIsWorkStatusOpen } from '../../shell/work-status-view'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { lateModule, useLateModule } from '../../ui/late-module'
import { lateView } from '../../ui/late-view'
import { rememberFocus, type FindFocus } from '../../ui/row-focus'
import { isTextEntryTarget } from '../../ui/text-entry'
import { RenameField } from '../rows/rename-field'
import '../rows/rows.css'
import { renameSession, useShownTitle } from '../rows/session-actions'
import type { MenuPlace } from '../../shell/sidebar-view-store'
import './header.css'
import { SessionMenu } from './session-menu'
import { SessionSwitcher } from './session-switcher'
import { findActiveTab } from './session-tab'
import { SessionTabStrip } from './session-tab-strip'
import type { HeaderCommands, SessionTabMenuItemsProps } from './tab-menu-items'
import { dropHiddenTabs, noteShownSession } from './tab-navigation'
import { useHeaderShortcuts } from './use-header-shortcuts'

const ProjectActionButton = lateView(
  () => import('../../terminal/actions/project-action-button').then((module) => module.ProjectActionButton),
  { isInFirstPicture: true },
)
const AccountSwitcher = lateView(() => import('../../accounts/account-switcher').then((module) => module.AccountSwitcher))
/**
 * Both dialogs are asked for only when there is a session for them, and rendered once their module
 * has arrived.
 */
const lateMoveDialog = lateModule(() => import('./move-chat-dialog'))
const lateRenameDialog = lateModule(() => import('./rename-dialog'))

/**
 * Lets `useShownTitle` be called without a session, as hooks may not be skipped. Being a constant,
 * it is the same object on each render.
 */
const unknownSession = { id: '', title: '' }

/** The bar over the chat: the open sessions as tabs, or where there are no tabs the title of the current one. */
export function MainHeader() {
  const { t } = useI18n()
  const currentId = useSessionUiStore((state) => state.currentSessionId)
  const session = useGlobalSessions(({ entityById }) => entityById.get(currentId ?? ''))
  const isPhone = useUIStore((state) => state.isMobile)
  const isCovered = useUIStore((state) => getOpenMainSurface(state) !== null)
  // Phones and the VS Code webview get the title even if tabs are switched on in the settings.
  const hasTabs = useUIStore((state) => state.sessionTabsEnabled) && !isPhone && !isVSCodeWebView()
  const sessionTitle = useShownTitle(session ?? unknownSession)
  // Three cases: a known session shows its title, an id whose record is not there yet shows
  // nothing, and no id at all means a new session. Without the middle case an existing session
  // would briefly be called new.
  const title = session ? sessionTitle : currentId ? '' : t('miniChat.header.newSession')
  const headerRef = useRef<HTMLElement>(null)

  // `asker`: what had the focus, and gets it back.
  const [rename, setRename] = useState<{ sessionId: string; asker: Element | null } | null>(null)
  // A rename belongs to the session it began in. If it began in one and another becomes current,
  // the state is cleared during the render, and React renders again before anything reaches the
  // screen. The condition is false the second time, so this does not loop.
  if (rename && rename.sessionId !== currentId) setRename(null)
  // A key may have led from the open field to the message: whoever asks for it again goes on in it.
  useLayoutEffect(() => {
    if (rename) headerRef.current?.querySelector('input')?.focus()
  }, [rename])
  // The chat being moved is also the switch for its dialog: null means closed.
  const [movingChat, setMovingChat] = useState<SessionRecord | null>(null)
  const moveDialog = useLateModule(lateMoveDialog, movingChat !== null)
  // State setters keep their identity, so the empty dependencies are enough and the tabs get the
  // same object for as long as the header is mounted.
  const commands = useMemo<HeaderCommands>(
    () => ({
      // Each call makes a new object, so asking again for the same session still runs the effect
      // that focuses the field. The active element is read here, before the field takes the focus.
      startRename: (sessionId) => setRename({ sessionId, asker: document.activeElement }),
      chooseProjectFor: setMovingChat,
    }),
    [],
  )
  // Holds a session that is not on screen and so has no field in the bar. Like the moving chat, it
  // opens its dialog by being set.
  const [renamedAside, setRenamedAside] = useState<SessionRecord | null>(null)
  const findAsideFocus = useRef<FindFocus>(findActiveTab)
  const renameDialog = useLateModule(lateRenameDialog, renamedAside !== null)
  // The shortcut may mean another session than the current one. Only the current one can use the
  // field in the bar, because a rename with any other id is cleared on the next render.
  useHeaderShortcuts(session, (meant) => {
    if (meant.id === currentId) return commands.startRename(meant.id)
    // Has to come before the state is set, as the dialog takes the focus once it opens.
    findAsideFocus.current = rememberFocus()
    setRenamedAside(meant)
  })

  // Runs before the browser paints, so the tabs do not show the previous session for a moment. The
  // order matters: the tabs store is read after `dropHiddenTabs`, and a written preview is pinned
  // before the sync, which then already finds it pinned.
  useLayoutEffect(() => {
    if (!currentId) return
    noteShownSession(currentId)
    dropHiddenTabs()
    const { groups, runKeyBySessionId } = getMultiRunIndex()
    // `getState` reads the stores as they are at the change of session. Subscribing would render
    // the header for each change of the tabs, while this step belongs to the session alone.
    const { previewTabId, pinTab, syncTabsWithCurrentSession } = useSessionTabsStore.getState()
    const preview = useGlobalSessions.getState().entityById.get(previewTabId ?? '')
    // Whoever has begun to write there comes back.
    if (preview && isDraftWritten(findChatOf(preview.id, resolveSessionDirectory(preview)).identity)) pinTab(preview.id)
    // If the session is part of a multi-run, the ids of its members go along; otherwise the second
    // argument is undefined.
    syncTabsWithCurrentSession(currentId, groups.get(runKeyBySessionId.get(currentId) ?? '')?.memberIds)
  }, [currentId])

  // Where there are no tabs, the first button of the bar takes the focus.
  const findOwnFocus = () => findActiveTab() ?? headerRef.current?.querySelector('button') ?? null
  // One element for both layouts: the strip or the title gets it and puts it where the name was.
  // It is falsy when no rename is going on or the session has no record.
  const editor = rename && session && (
    <RenameField
      name={title}
      label={t('sessions.sidebar.session.menu.rename')}
      className="app-region-no-drag max-w-96 pointer-coarse:[--action-size:2.25rem]"
      onRename={(name) => void renameSession(session.id, name)}
      onClose={() => setRename(null)}
      findFocus={() => {
        // The focus goes back to the asker only if that is a text field still in the document,
        // such as the message being written. A menu item that started the rename is usually gone
        // by now, so the bar finds a place of its own.
        const { asker } = rename
        return asker instanceof HTMLElement && asker.isConnected && isTextEntryTarget(asker) ? asker : findOwnFocus()
      }}
    />
  )
  // The bar is a handle for dragging the window, and buttons are taken out of it because a press
  // there would drag instead of click. While the title is being edited its menu is gone, and on a
  // phone so is the work status button, which leaves the field more width.
  return (
    <header
      ref={headerRef}
      className="app-region-drag @container flex h-full items-center gap-1 px-2 [&_button]:[-webkit-app-region:no-drag]"
    >
      {hasTabs ? (
        <>
          <SessionTabStrip commands={commands} editor={editor} looseTitle={title} />
          <IconButton
            icon="add"
            label={t('header.sessionTabs.newTab')}
            tooltipSide="bottom"
            className="pointer-coarse:size-touch @max-md:hidden"
            onClick={() => shortcutActionRegistry.invoke('new_chat')}
          />
        </>
      ) : (
        <Title title={title} editor={editor} />
      )}
      <span className="grow" />
      {session && isArchived(session) && <StatusBadge className="shrink-0">{t('sessions.sidebar.grouping.archived')}</StatusBadge>}
      <ProjectActionButton />
      {session && <Branch directory={resolveSessionDirectory(session)} />}
      {session && !isPhone && !isVSCodeWebView() && <Account directory={resolveSessionDirectory(session)} />}
      {hasTabs && (
        <SessionSwitcher align="end">
          <IconButton
            icon="history"
            label={t('sessions.switcher.openAria')}
            tooltipSide="bottom"
            className="mv-session-switcher pointer-coarse:size-touch"
          />
        </SessionSwitcher>
      )}
      {!hasTabs && session && !editor && <TitleMenu session={session} commands={commands} findFocus={findOwnFocus} />}
      {!isCovered && !(isPhone && editor) && <WorkStatusToggle />}
      {renameDialog && (
        <renameDialog.RenameDialog
          session={renamedAside}
          findFocus={() => findAsideFocus.current()}
          onClose={() => setRenamedAside(null)}
        />
      )}
      {moveDialog && <moveDialog.MoveChatToProjectDialog chat={movingChat} onClose={() => setMovingChat(null)} />}
    </header>
  )
}

/**
 * The editor replaces the whole switcher and is not put inside it, since a text field within a
 * button would lose its keys and presses to that button.
 */
function Title({ title, editor }: { title: string; editor: ReactNode }) {
  const { t } = useI18n()
  if (editor) return <span className="flex min-w-0 grow-100 ps-2">{editor}</span>
  return (
    <SessionSwitcher>
      <Button
        variant="ghost"
        size="sm"
        title={t('sessions.switcher.openAria')}
        // Text of twice the size finds more room in two lines.
        className="min-w-0 shrink px-2 text-foreground pointer-coarse:h-9 @max-[12rem]:px-0"
      >
        <bdi className="truncate @max-[12rem]:line-clamp-2 @max-[12rem]:text-start @max-[12rem]:leading-tight @max-[12rem]:whitespace-normal">
          {title}
        </bdi>
        <Icon name="arrow-down-s" className="text-muted-foreground @max-[12rem]:hidden" />
      </Button>
    </SessionSwitcher>
  )
}

/**
 * Keeps the place for a controlled `SessionMenu`. The header unmounts this during a rename, so
 * afterwards the place starts at null again.
 */
function TitleMenu(props: SessionTabMenuItemsProps) {
  const { t } = useI18n()
  const [place, setPlace] = useState<MenuPlace | null>(null)
  return (
    <SessionMenu
      {...props}
      label={t('sessions.sidebar.session.menu.label')}
      place={place}
      onPlaceChange={setPlace}
      align="end"
      className="pointer-coarse:size-touch"
    />
  )
}

/**
 * The hook is called here and not in the header, so opening or closing the view need not render
 * the whole bar through it.
 */
function WorkStatusToggle() {
  const { t } = useI18n()
  return (
    <IconButton
      icon="pulse"
      label={t('chat.workStatus.toggle')}
      tooltipSide="bottom"
      aria-pressed={useIsWorkStatusOpen()}
      data-work-status-toggle=""
      className="aria-pressed:text-foreground pointer-coarse:size-touch"
      onClick={toggleWorkStatus}
    />
  )
}

/** With a host to be signed in at, there is somebody to name. */
function Account({ directory }: { directory: string | null }) {
  // A chat directory is passed on as null, and without a branch nothing is shown, so chats name no
  // account.
  const branch = useDirectoryBranch(isInChatDirectory(directory) ? null : directory)
  // Compared with true, so that a fact not yet known counts as not signed in.
  const isSignedIn = useRailFacts(({ hasSourceControl }) => hasSourceControl === true)
  if (!directory || !branch || !isSignedIn) return null
  // It comes late, and the branch beside it can be pressed.
  return (
    <span className="flex min-w-7 shrink-0 @max-xl:hidden">
      <AccountSwitcher directory={normalizePath(directory)} />
    </span>
  )
}

/**
 * Shared by the plain and the pressable form, so the branch keeps its size limit and colour when a
 * pull request turns up.
 */
const branchClasses =
  'flex max-w-44 shrink-0 items-center justify-start gap-1.5 px-2 text-meta font-normal text-muted-foreground @max-xl:hidden'

/**
 * The name is plain text until a pull request is known for the branch, and then a button that
 * shows it.
 */
function Branch({ directory }: { directory: string | null }) {
  const { t } = useI18n()
  const branch = useDirectoryBranch(isInChatDirectory(directory) ? null : directory)
  const pull = useBranchPull(directory, branch)
  // Git answers 'HEAD' in place of a name when a commit is checked out without a branch, and that
  // would tell the reader nothing.
  if (!directory || !branch || branch === 'HEAD') return null
  const name = (
    <>
      <BranchIcon pull={pull} />
      <bdi className="truncate">{branch}</bdi>
    </>
  )
  if (!pull)
    return (
      <span title={branch} className={branchClasses}>
        {name}
      </span>
    )
  // The tooltip has the full branch name, which may be cut off in the bar, and the state of the
  // pull request after a dot.
  return (
    <Button
      variant="ghost"
      size="xs"
      title={`${branch} · ${describePull(pull, t)}`}
      className={branchClasses}
      onClick={() => showPull(directory, pull)}
    >
      {name}
    </Button>
  )
}
