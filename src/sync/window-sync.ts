/*
 * Keeps the stores of one window in step with an OpenCode server. WindowSync owns the directory
 * stores and the message loader, which outlast a single connection; mounting publishes them, and
 * connecting starts a ServerSync that wires them to an event stream and to the readings that fill
 * them. Events pass from the pipeline through the router to the stores. No gap may open between
 * readings and events: a folder's reading waits a while for the first stream, and what may have
 * been missed is read again once a stream stands. Work that can outlast a stop or a switch of
 * runtime is checked with #isCurrent.
 */
import type { OpenCodeClient } from '@opencode/client'
import { spaceIdOfDirectory } from '../contract/space-folders'
import { normalizePath } from '../lib/paths'
import { getRuntimeKey, isSameRuntimeEndpoint } from '../runtime/endpoint'
import { opencodeClient } from '../runtime/opencode/client'
import { captureRuntime, type RuntimeGuard } from '../runtime/runtime-guard'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { renewWaitingRequests } from '../runtime/waiting-requests'
import { hasRunningShells, reconcileRunningShells, useBackgroundShellsStore } from './activity/background-shells-store'
import type { BootstrapRun } from './directories/bootstrap-queue'
import { isSessionWatchedIn, listWatchedSessions } from './directories/child-store'
import { ChildStoreRegistry, getChildStoreRegistry, setChildStoreRegistry } from './directories/child-store-registry'
import { runDirectoryBootstrap } from './directories/directory-bootstrap'
import { classifyDirectoryUse, createDirectoryReleasePolicy } from './directories/directory-release'
import { dispatchAppEvent } from './events/app-event-stream'
import { followEvent, longestWaitForStream, tellSpaceFollowers, tellStreamFollowers } from './events/event-followers'
import { createEventPipeline, type EventPipeline, type StreamTransport } from './events/event-pipeline'
import { EventRouter } from './events/event-routing'
import { followEventsBesideStores } from './events/events-beside-stores'
import { runGlobalBootstrap } from './directories/global-bootstrap'
import { GlobalSyncState, resetGlobalSyncState } from './global-sync-state'
import { getMessageLoader, MessageLoader, setMessageLoader } from './messages/message-loader'
import { reconcileStreamingState, reconcileStreamingStateChange, resetMessageStreams } from './messages/message-stream-store'
import { neighbour } from './neighbours'
import { startPeriodicChecks } from './periodic-checks'
import { retryTransient } from './retry'
import { recoverDirectory } from './session-recovery'
import { hasSessionsAtWork, useSessionStatusStore } from './activity/session-status-store'
import { isSessionViewed } from './activity/viewed-sessions'

/** After a start OpenCode tells that it is there, which is no news then. */
const recentReading = 5_000
/**
 * In milliseconds, counted from the end of a failed global reading to the next attempt.
 */
const failedReadingPause = 10_000

const chatReleaseDelay = 5 * 60_000
const worktreeReleaseDelay = 30 * 60_000

type Connection = { sdk: OpenCodeClient; transport?: StreamTransport }

/** The live copy of one window: its stores, what fills them, and the stream that keeps them current. */
export class WindowSync {
  readonly registry = new ChildStoreRegistry({ seedsSessions: (directory) => !spaceIdOfDirectory(directory) })
  /**
   * Takes the registry above, so the order of these two fields matters.
   */
  readonly loader = new MessageLoader(
    this.registry,
    { client: opencodeClient, runtimeKey: getRuntimeKey() },
    neighbour('openCodeConnection'),
  )
  #directory = ''
  readonly #directoryListeners = new Set<() => void>()
  #teardown: ReturnType<typeof setTimeout> | undefined

  /** The folder on screen. */
  readonly currentDirectory = {
    get: () => this.#directory,
    subscribe: (listener: () => void) => {
      this.#directoryListeners.add(listener)
      return () => void this.#directoryListeners.delete(listener)
    },
  }

  /** Makes this the window's own copy. Ends shortly after the answered function was called, unless it is mounted again. */
  mount(): () => void {
    // A mount right after an unmount cancels the pending disposal and goes on with the same
    // stores.
    clearTimeout(this.#teardown)
    this.loader.activate()
    setChildStoreRegistry(this.registry)
    setMessageLoader(this.loader)
    return () => {
      // Another copy may have been published meanwhile, and that one must stay.
      if (getChildStoreRegistry() === this.registry) setChildStoreRegistry(null)
      if (getMessageLoader() === this.loader) setMessageLoader(null)
      // Even a delay of 0 lets the current call finish first, so an immediate remount still finds
      // its stores undisposed.
      this.#teardown = setTimeout(() => {
        this.loader.dispose()
        this.registry.disposeAll()
      }, 0)
    }
  }

  /** Reads the folder and shows its streams. Answers how to stop showing them. */
  showDirectory(directory: string): () => void {
    this.#directory = normalizePath(directory)
    // Walks a copy: a listener that subscribes another while it is told does not lengthen this
    // round.
    for (const listener of [...this.#directoryListeners]) listener()
    if (!this.#directory) return () => {}
    const store = this.registry.ensureChild(this.#directory, { priority: 'selected', reason: 'current-directory' })
    // The subscription tells only of later changes, so what is already streaming in this folder is
    // taken over once by hand.
    reconcileStreamingState(store.getState())
    return store.subscribe((state, previous) => reconcileStreamingStateChange(state, previous))
  }

  /** Follows a server. Answers how to stop. */
  connect(connection: Connection): () => void {
    const session = new ServerSync(this, connection)
    return () => session.stop()
  }
}

/** The copy's connection with one server. */
class ServerSync {
  readonly #window: WindowSync
  /**
   * Captured when the connection begins, so a later switch of runtime makes this whole object
   * outdated.
   */
  readonly #runtime: RuntimeGuard = captureRuntime()
  readonly #sdk: OpenCodeClient
  readonly #router: EventRouter
  readonly #pipeline: EventPipeline
  readonly #stops: (() => void)[]
  #isStopped = false
  /**
   * Stays true through disconnections: it separates the first connection from the later ones, not
   * connected from disconnected.
   */
  #hasConnected = false
  /** A folder was read while no stream stood. */
  #hasReadBlindly = false
  /**
   * When the last global reading ended or the last full rereading began. It also serves as a stamp
   * by which a planned retry sees that it was overtaken.
   */
  #readAt = 0
  /** The last reading of what OpenCode is as a whole; false: it failed, or a part of it did. */
  #globalsRead: Promise<boolean>
  /**
   * Resolves at the first connection and never rejects. Later calls of its resolver change
   * nothing.
   */
  readonly #streamOpened: Promise<void>
  #noteStreamOpened = () => {}

  constructor(window: WindowSync, { sdk, transport }: Connection) {
    this.#window = window
    this.#sdk = sdk
    // The function given to a Promise runs at once, so the resolver is in place before the
    // pipeline below can report a connection.
    this.#streamOpened = new Promise((resolve) => (this.#noteStreamOpened = resolve))
    const { registry, loader } = window
    loader.configure({ runtimeKey: this.#runtime.runtimeKey })
    this.#router = new EventRouter({
      ...followEventsBesideStores(),
      registry,
      runtime: this.#runtime,
      onServerConnected: () => void this.#noteServerConnected(),
    })
    this.#pipeline = createEventPipeline({
      transport,
      routeDirectory: (directory, event) => this.#router.sessionDirectories.resolve(directory, event),
      isShown: (directory, sessionID) => isSessionWatchedIn(registry.children.get(directory), sessionID),
      onEvents: (directory, events) => this.#router.route(directory, events),
      onConnect: ({ eventsMissed }) => this.#noteConnected(eventsMissed),
      onDisconnect: (reason) => this.#noteDisconnected(reason),
      onSpaceEvent: tellSpaceFollowers,
      onNotice: (notice) => this.#isCurrent() && dispatchAppEvent(notice),
    })
    // Events still held by the pipeline are applied before the loader commits what it has read.
    loader.onBeforeCommit(() => this.#pipeline.flush())
    // Everything that must end with the connection. The list runs from top to bottom, so the
    // pipeline ends before the registry and the loader lose their wiring.
    this.#stops = [
      () => this.#pipeline.cleanup(),
      registry.configure({
        concurrency: 2,
        isCurrentScope: () => this.#isCurrent(),
        onBootstrap: (run) => this.#readDirectory(run),
        onDispose: (directory) => loader.invalidateDirectory(directory),
      }),
      followEvent('morvalen.opencode-away', () => neighbour('openCodeConnection')?.markDisconnected()),
      startPeriodicChecks(registry, () => !this.#isCurrent()),
      loader.startCacheRetention({
        isCurrent: () => this.#runtime.isCurrent(),
        isViewed: ({ directory, sessionID }) => isSessionViewed(directory, sessionID),
        isActive: ({ sessionID }) => useSessionStatusStore.getState().activeSessionIds.has(sessionID),
      }),
      releaseLeftDirectories(window, () => this.#isCurrent()),
    ]
    // Comes last, when the stores are wired. #noteServerConnected waits for this promise and
    // compares it to learn whether a newer reading has replaced it.
    this.#globalsRead = this.#readGlobals()
  }

  stop(): void {
    // Set before the cleanups run, so whatever they set off already finds this connection
    // outdated.
    this.#isStopped = true
    for (const stop of this.#stops) stop()
  }

  /**
   * Fails after a stop, after a switch of runtime, and when the shared client has been replaced by
   * another. Work that waits has to ask again afterwards, since each of these can happen in
   * between.
   */
  #isCurrent(): boolean {
    return !this.#isStopped && this.#runtime.isCurrent() && this.#sdk === opencodeClient.getSdkClient()
  }

  // ---- reading

  async #readGlobals(): Promise<boolean> {
    // Changes are checked one by one, because the connection may become outdated in the middle of
    // a reading.
    const isComplete = await runGlobalBootstrap((change) => {
      if (this.#isCurrent()) GlobalSyncState.setState(change)
    })
    // Has to precede #readGlobalsLater, which remembers this time as that of the failure.
    this.#readAt = Date.now()
    if (!isComplete) this.#readGlobalsLater()
    return isComplete
  }

  /** OpenCode may fail for a while without its connection breaking off. */
  #readGlobalsLater(): void {
    // A reading that failed at 1,000 is due again at 11,000. If #readAgain ran at 4,000, #readAt
    // has moved and this timer does nothing.
    const failed = this.#readAt
    setTimeout(() => {
      if (this.#isCurrent() && this.#readAt === failed) this.#globalsRead = this.#readGlobals()
    }, failedReadingPause)
  }

  /**
   * Before the first connection, a folder waits for the stream, but no longer than
   * longestWaitForStream. Reading after the stream opens means that later changes arrive as
   * events. If the time runs out, the folder is read anyway and noted as blind, which makes the
   * first connection read everything again.
   */
  async #readDirectory(run: BootstrapRun): Promise<void> {
    if (!this.#hasConnected) {
      let timer: ReturnType<typeof setTimeout> | undefined
      const limit = new Promise<void>((resolve) => (timer = setTimeout(resolve, longestWaitForStream)))
      await Promise.race([this.#streamOpened, limit])
      clearTimeout(timer)
      this.#hasReadBlindly ||= !this.#hasConnected
    }
    await runDirectoryBootstrap(this.#window.registry, run)
  }

  // ---- the stream

  #noteConnected(eventsMissed: boolean): void {
    // Taken before the flag changes. The flag and the promise come before the check below, so
    // waiting folder readings are released even if this connection is outdated.
    const isFirst = !this.#hasConnected
    this.#hasConnected = true
    this.#noteStreamOpened()
    if (!isFirst) renewWaitingRequests()
    if (!this.#isCurrent()) return
    // What the last connection said of OpenCode must not come after this.
    this.#pipeline.flush()
    // The server answers; whether OpenCode does is found out elsewhere for the first time.
    const connection = neighbour('openCodeConnection')
    if (connection?.isStarting() === false) connection.markConnected()
    // On a first connection the pipeline may report nothing missed, yet a folder read before it
    // could have changed unheard. That counts as missed too, and followers are told so.
    const isOutdated = eventsMissed || (isFirst && this.#hasReadBlindly)
    const { registry, loader } = this.#window
    if (isOutdated) this.#readAgain()
    else if (isFirst) loader.checkEarlyHistories()
    // No event was missed, but what was opened meanwhile could not be read.
    else registry.retryFailedBootstraps()
    if (!isFirst) loader.retryFailed()
    tellStreamFollowers({ type: 'connected', runtimeKey: this.#runtime.runtimeKey, eventsMissed: isOutdated })
  }

  #noteDisconnected(reason: string): void {
    if (!this.#isCurrent()) return
    neighbour('openCodeConnection')?.markDisconnected()
    tellStreamFollowers({ type: 'disconnected', runtimeKey: this.#runtime.runtimeKey, reason })
  }

  /**
   * OpenCode reports its start. If the global state is ready and was read 8 seconds ago,
   * everything is read again; after 2 seconds the present reading is awaited instead.
   */
  async #noteServerConnected(): Promise<void> {
    neighbour('openCodeConnection')?.markConnected()
    if (GlobalSyncState.getState().ready && Date.now() - this.#readAt >= recentReading) return this.#readAgain()
    // What was asked for before OpenCode was there has failed, or is about to.
    const reading = this.#globalsRead
    const isComplete = await reading
    // A newer reading has taken over, and what follows from it is not decided here.
    if (!this.#isCurrent() || reading !== this.#globalsRead) return
    if (isComplete) this.#window.registry.retryFailedBootstraps()
    else this.#readAgain()
  }

  /** Events were missed: whatever is shown or at work is read again, the rest when it is next needed. */
  #readAgain(): void {
    const { registry, loader, currentDirectory } = this.#window
    // Set now and not only when the reading ends: a retry planned earlier gives up, and a start
    // reported within the next 5 seconds does not begin another round.
    this.#readAt = Date.now()
    loader.markHistoryStale()
    this.#globalsRead = this.#readGlobals()
    // Both calls queue folders and answer which. The shells of these are left out below.
    const queued = new Set([...registry.retryFailedBootstraps(), ...registry.refreshAfterStreamRestart(currentDirectory.get())])
    neighbour('sessionIndex')?.reload()
    void readRunningShells(
      (directory) => !queued.has(directory),
      () => this.#isCurrent(),
    )
    for (const [directory, store] of registry.children) {
      // A folder can be dropped and opened again during the recovery. Its new store must not
      // receive what was meant for the old one.
      const isStale = () => !this.#isCurrent() || registry.getChild(directory) !== store
      void recoverDirectory({ directory, store, isStale }).catch(() => {})
      for (const sessionID of listWatchedSessions(store)) loader.revalidateIfStale({ directory, sessionID })
    }
  }
}

/** Chats without a project and worktrees come and go: OpenCode need not keep their services for ever. */
function releaseLeftDirectories({ registry, currentDirectory }: WindowSync, isCurrent: () => boolean): () => void {
  // The subscription tells only that the folder changed, so the one being left has to be
  // remembered here.
  let shown = currentDirectory.get()
  const policy = createDirectoryReleasePolicy({
    isCurrentDirectory: (directory) => directory === currentDirectory.get(),
    directoryUse: (directory) => {
      return classifyDirectoryUse(registry.getState(directory), hasRunningShells(directory) || hasSessionsAtWork(directory))
    },
    release: async (directory) => (isCurrent() ? opencodeClient.releaseLocation(directory) : undefined),
    // Chat folders are asked about first: one that is also a worktree gets 5 minutes, not 30.
    // Other folders get null instead of a delay.
    releaseDelayMs(directory) {
      if (neighbour('isInChatDirectory')?.(directory)) return chatReleaseDelay
      return neighbour('isProjectWorktree')?.(directory) ? worktreeReleaseDelay : null
    },
  })
  const unsubscribe = currentDirectory.subscribe(() => {
    const next = currentDirectory.get()
    policy.directoryChanged(shown, next)
    shown = next
  })
  return () => {
    unsubscribe()
    policy.dispose()
  }
}

/** Shells in the background may have ended unheard, in folders that are not read again now. */
async function readRunningShells(isWanted: (directory: string) => boolean, isCurrent: () => boolean): Promise<void> {
  const { byId } = useBackgroundShellsStore.getState()
  // One request per folder: three shells in two folders lead to two.
  const directories = new Set([...byId.values()].map(({ directory }) => directory).filter(isWanted))
  await Promise.all(
    [...directories].map(async (directory) => {
      // A folder that still fails after the retries answers null, and its known shells stay as
      // they are.
      const answer = await retryTransient(() => opencodeClient.listRunningShells(directory)).catch(() => null)
      if (answer && isCurrent()) reconcileRunningShells(directory, answer.shells)
    }),
  )
}

// Runs on a switch of runtime, and does nothing if the endpoint stays the same. Otherwise the
// published stores are emptied in place, and the loader gets the new key, so it no longer works
// under the old one.
registerRuntimeReset('first', (notice) => {
  if (isSameRuntimeEndpoint(notice)) return
  getChildStoreRegistry()?.reset()
  getMessageLoader()?.configure({ runtimeKey: notice.runtimeKey })
  resetGlobalSyncState()
  resetMessageStreams()
})
