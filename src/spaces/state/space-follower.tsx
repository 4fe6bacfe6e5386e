/*
 * Draws nothing, but ties spaces to the rest of the app for as long as it is mounted. While they
 * are switched on, it loads the list, enters the space-related parts of the chat and sidebar, and
 * listens to the server's events. An event leads to a new reading of the list, and a change in the
 * list in turn makes views and configuration of a newly running space load again. While they are
 * switched off, it only refuses messages to spaces and finds out whose chats the remaining ones
 * are. A new chat in a space starts from here as well.
 */
import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { loadAgents } from '../../config/loading/load-agents'
import { loadProviders } from '../../config/models/load-providers'
import { getSyncedDirectoryConfig, publishDirectoryConfig } from '../../config/opencode-configs'
import { spaceDirectory, spaceIdOfDirectory } from '../../contract/space-folders'
import { translateNow } from '../../i18n/translate-now'
import { enterProviderConnection } from '../../kit/pickers/models/missing-model'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { refreshSessionsForDirectories } from '../../sessions/lists/load-sessions'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { refreshDeletedSpaces } from '../../sessions/spaces/deleted-spaces'
import { enterDraftPlace } from '../../shell/chat/draft-places'
import { enterSendCheck } from '../../shell/chat/send-checks'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime } from '../../runtime/runtime-guard'
import { sessionStrips } from '../../shell/chat/session-strips'
import { openInSight } from '../../shell/show-chat'
import { spaceGroupParts } from '../../shell/space-group-parts'
import { useUIStore } from '../../shell/ui-store'
import { catchUpWithSessions } from '../../sessions/lists/session-catch-up'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followSpaces, followStream } from '../../sync/events/event-followers'
import { requestGitRefresh } from '../../sync/events/git-refresh'
import { usePermissionStore } from '../../sync/requests/permission-store'
import { toast } from '../../ui/toast'
import { refuseInStillSpace, refuseWhileOff } from './check-space-sending'
import { tellOfFailedSetup } from './failed-setup'
import { tellOfInterruptedWriting } from './interrupted-writing'
import { awaitSpaceAgain, isDraftAwaiting } from './start-in-new-space'
import { openSpaceDialog, readSpaceOwners, refreshSpaces, useSpacesStore } from './spaces-store'

/** Keeps the list of spaces as the server has it, while there are any to be had. */
export function SpaceFollower() {
  const isEnabled = useUIStore((state) => state.isolatedSpacesEnabled)
  useEffect(() => {
    // What this returns becomes the effect's cleanup, so the refusal is withdrawn as soon as
    // spaces are switched on.
    if (!isEnabled) return enterSendCheck(refuseWhileOff)
    void readSpaces()
    void refreshDeletedSpaces()
    // Each entry is a function that undoes its own registration. A new follower has to be added
    // here, or it would outlive the switch and be registered twice when spaces come on again.
    const stops = [
      enterSendCheck(refuseInStillSpace),
      enterProviderConnection(showSpaceKeys),
      tellOfInterruptedWriting(),
      tellOfFailedSetup(),
      enterDraftPlace({
        id: 'space',
        icon: 'box-3',
        labelKey: 'spaces.create.title',
        // Only notes the project in the store. The draft itself isn't touched here.
        choose: (newSpaceProjectId) => useSpacesStore.setState({ newSpaceProjectId }),
      }),
      spaceGroupParts.enter('spaces', () => import('../page/space-group').then((module) => module.spaceGroup)),
      sessionStrips.enter('spaces', () => import('../page/space-strip').then((module) => module.SpaceStrip)),
      followStream((change) => change.type === 'connected' && void readSpaces()),
      // Only those of open projects belong to one.
      subscribeAppEvents((event) => event.type === 'settings-changed' && event.keys.includes('projects') && void refreshSpaces()),
      useSpacesStore.subscribe(readStartedSpaces),
      followSpaces(({ type, properties }) => {
        // Not awaited, so `entry` below still shows the space as it was before this event. The
        // check for `preparing` further down depends on that.
        void refreshSpaces()
        const { spaceId } = properties
        const entry = useSpacesStore.getState().journey?.get(spaceId)
        if (type === 'morvalen:space-stream' && properties.status === 'disconnected') void refreshDeletedSpaces()
        if (type === 'morvalen:space-stream') void catchUpWithSessions()
        if (type === 'morvalen:space-stream' && entry) void refreshSessionsForDirectories([entry.directory])
        // Also covers a space that this window has listed as running throughout while its stream
        // was interrupted: its state doesn't change then, and `readStartedSpaces` would not
        // notice.
        if (type === 'morvalen:space-stream' && properties.status === 'connected') {
          readCatalogue(spaceId)
          // Views that were refused while it stood still read again.
          requestGitRefresh({ directory: spaceDirectory(spaceId) })
        }
        // Only a space that this window has seen being made is announced. When a draft is waiting
        // for it, the toast is left out.
        if (type === 'morvalen:space-progress' && properties.step === 'ready' && entry?.state === 'preparing' && !isDraftAwaiting())
          tellOfNewSpace(spaceId)
      }),
    ]
    return () => stops.forEach((stop) => stop())
  }, [isEnabled])
  // Before the settings have come, spaces only seem to be switched off.
  const isOff = useProjectsStore((state) => state.hasServerSnapshot) && !isEnabled
  // Yields a plain boolean, so changes in the sessions cause no new rendering unless the answer
  // itself flips.
  const hasChats = useGlobalSessions(
    ({ sessionsByDirectory }) => isOff && [...sessionsByDirectory.keys()].some((directory) => spaceIdOfDirectory(directory) !== null),
  )
  // Reads the owners when the first such chat turns up, not again for each further one.
  useEffect(() => {
    if (hasChats) void readSpaceOwners()
  }, [hasChats])
  return null
}

/** With the permission modes of their chats: a window that doesn't know them says that the agent asks first. */
async function readSpaces(): Promise<void> {
  // Has to finish first: the modes below are read for the spaces that are in the list by then.
  await refreshSpaces()
  awaitSpaceAgain()
  const { refreshSpaceModes } = usePermissionStore.getState()
  await Promise.all([...(useSpacesStore.getState().journey?.keys() ?? [])].map((id) => refreshSpaceModes(id)))
}

/** What was asked before a space ran had no answer. */
function readStartedSpaces(now: ReturnType<typeof useSpacesStore.getState>, before: typeof now): void {
  // The first list to arrive is no start of anything, and an unchanged map means that another part
  // of the store has changed, such as the actions.
  if (!now.journey || !before.journey || now.journey === before.journey) return
  for (const [id, { state }] of now.journey) {
    // Undefined for a space that has just appeared, which therefore counts as started when it is
    // already running.
    const former = before.journey.get(id)?.state
    if (state !== 'running' || former === 'running') continue
    // From `preparing` to `running`, the catalogue, failed loads and Git state are all read again.
    // From `exited` to `running`, the catalogue is left to the event that says the stream is
    // connected.
    if (former === 'preparing') readCatalogue(id)
    getChildStoreRegistry()?.retryFailedBootstraps()
    requestGitRefresh({ directory: spaceDirectory(id) })
  }
}

/** Configuration of the space, and agents and models if the window works in it: before it ran, nobody could name them. */
function readCatalogue(spaceId: string): void {
  const { activeDirectoryKey } = useConfigStore.getState()
  const isActive = spaceIdOfDirectory(activeDirectoryKey) === spaceId
  const directory = isActive ? activeDirectoryKey : spaceDirectory(spaceId)
  // Nothing in this window uses the configuration of a space in which it neither works nor has a
  // configuration loaded, so there is nothing to renew.
  if (!isActive && !getSyncedDirectoryConfig(directory)) return
  // Comes before the request, so that it isn't answered with what was cached before the space ran.
  opencodeClient.clearConfigCache()
  const runtime = captureRuntime()
  const readConfig = async () => {
    const config = await opencodeClient.getConfig(directory)
    // If the window has moved to another runtime meanwhile, the answer belongs to the former one
    // and is dropped.
    if (runtime.isCurrent()) publishDirectoryConfig(directory, config)
  }
  const options = { directory, source: 'spaceStarted', fresh: true }
  // The readings are independent: one that fails doesn't stop the others, and the whole never
  // rejects, so nobody has to wait for it.
  void Promise.allSettled([readConfig(), ...(isActive ? [loadProviders(options), loadAgents(options)] : [])])
}

/** The window works in a space, whose agent has keys and accounts of its own. */
function showSpaceKeys(): boolean {
  // True means that the dialog for this space has been opened. False leaves the request to whoever
  // else handles connecting a provider.
  const id = spaceIdOfDirectory(useConfigStore.getState().activeDirectoryKey)
  if (id !== null) openSpaceDialog('access', id)
  return id !== null
}

function tellOfNewSpace(spaceId: string): void {
  const name = useSpacesStore.getState().journey?.get(spaceId)?.name ?? ''
  toast.success(translateNow('spaces.ready', { name }), {
    duration: 10_000,
    action: { label: translateNow('spaces.row.newChat'), onClick: () => openInSight(() => startChatInSpace(spaceId)) },
  })
}

/** Shows the draft of a chat that works in this space. */
export function startChatInSpace(spaceId: string): void {
  // The toast that leads here stays for ten seconds, in which the space may have been deleted.
  // Then nothing happens.
  const entry = useSpacesStore.getState().journey?.get(spaceId)
  if (!entry) return
  const project = useProjectsStore.getState().projects.find(({ path }) => path === entry.projectDirectory)
  const { closeMainSurfaces, setSessionSwitcherOpen } = useUIStore.getState()
  closeMainSurfaces()
  // On a phone the list lies over the chat.
  setSessionSwitcherOpen(false)
  // The project may not be open in this window, in which case the draft has none. The folder is
  // given explicitly, because the chat has to work in the space and not in the project's own
  // folder.
  openNewSessionDraft({ selectedProjectId: project?.id ?? null, directoryOverride: entry.directory, preserveDirectoryOverride: true })
}
