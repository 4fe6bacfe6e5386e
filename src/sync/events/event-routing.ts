/*
 * Takes the events that arrive for a folder, finds the folder each belongs to and applies them to
 * that folder's store. While events are routed, new store states, the events per folder and the
 * follow-up steps are only collected; at the end the stores are published first, then the session
 * index and the listeners hear of the events, and the steps run last. Code that runs during
 * routing must therefore read the batch's state, and code in a step may read the stores
 * themselves. Some events never reach a store: notices, forms without a session and permission
 * requests that are answered in the user's place.
 */
import { bumpSyncCounter } from '../../lib/sync-counters'
import { normalizePath } from '../../lib/paths'
import { opencodeClient } from '../../runtime/opencode/client'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { PartRecord, PermissionRequest, SessionRecord } from '../../runtime/opencode/records'
import type { RuntimeGuard } from '../../runtime/runtime-guard'
import { scheduleCompletionStatusCheck } from '../activity/completion-check'
import { scheduleCatalogRefresh } from './catalog-refresh'
import {
  type ChildStore,
  type ChildStoreState,
  listWatchedSessions,
  noteChangedParts,
  notifyStoreActivity,
} from '../directories/child-store'
import type { ChildStoreRegistry } from '../directories/child-store-registry'
import { EventBatch } from './event-batch'
import { eventSessionId, globalFormSessionId, isRealDirectory, SessionDirectories } from './event-directory'
import { type EventProperties, followEvent, tellFollowers } from './event-followers'
import { forgetDeletedSession } from '../forget-session'
import { GlobalSyncState } from '../global-sync-state'
import { enqueueMaterialization, findMessageWithOpenTool } from '../messages/materialization'
import { getMessageLoader } from '../messages/message-loader'
import { sortedSearch } from '../messages/message-order'
import { touchStreamingHeartbeat } from '../messages/message-stream-store'
import { neighbour } from '../neighbours'
import { applySessionEventsToIndex } from '../session-index-updates'
import { closeOpenAssistantMessage, withClosedMessage } from '../activity/settle-session'

/** Of a session that another window has made, one after the other. */
const mostReadings = 4

/**
 * Most of these callbacks run after the stores are published. claimPermission and onGlobalForm are
 * called in the midst of routing, when the stores may still lack earlier events of the same batch.
 */
export type RoutingOptions = {
  registry: ChildStoreRegistry
  runtime: RuntimeGuard
  /** What is kept about sessions beside the stores: once a batch and folder, after the stores hold it. */
  onDirectoryEvents(directory: string, events: readonly OpenCodeEvent[]): void
  /**
   * Called for a single updated part or a tool transition, not for deltas or replaced lists.
   * `before` is undefined when the part was not there yet.
   */
  onPartChange(directory: string, before: PartRecord | undefined, after: PartRecord): void
  onMessageEnd(directory: string, end: EventProperties<'message.patched'>): void
  /** Who may answer a request in the user's place: resolves false when it is left to the user. */
  claimPermission(request: PermissionRequest, directory: string): Promise<boolean> | null
  /** A form that belongs to no session may be for this folder. */
  onGlobalForm(directory: string, store: ChildStore): void
  /** OpenCode has come up, or come back. */
  onServerConnected(): void
}

type Place = { directory: string; store: ChildStore }

/** The one place where events meet what the window holds. */
export class EventRouter {
  /**
   * Filled by #apply, redirected when a session moves and cleared when it is deleted. It is public
   * so that a caller can resolve an event's folder before handing it to route.
   */
  readonly sessionDirectories: SessionDirectories
  readonly #options: RoutingOptions
  /**
   * Holds the new states until #finish publishes them. Until then stateOf is ahead of
   * store.getState().
   */
  #batch = new EventBatch()
  /**
   * Keyed by the resolved folder, which may differ from the one that route was called with.
   */
  #directoryEvents = new Map<string, OpenCodeEvent[]>()
  /** What follows from the events and reads or writes the stores. */
  #steps: (() => void)[] = []

  constructor(options: RoutingOptions) {
    this.#options = options
    this.sessionDirectories = new SessionDirectories(options.registry)
  }

  /** Applies events that came for a folder and writes every store once. After a switch of the server they are dropped. */
  route(directory: string, events: readonly OpenCodeEvent[]): void {
    if (!this.#options.runtime.isCurrent()) return
    // Guarded one by one: if the second of three events throws, the first stays applied and the
    // third is still handled.
    for (const event of events) guard(event.type, () => this.#route(directory, event))
    this.#options.registry.mark(directory)
    this.#finish()
  }

  #finish(): void {
    const batch = this.#batch
    const directoryEvents = this.#directoryEvents
    const steps = this.#steps
    // The fields are emptied before anything is published, so a listener or step that calls route
    // again starts its own batch instead of running these steps twice.
    this.#batch = new EventBatch()
    this.#directoryEvents = new Map()
    this.#steps = []

    // Has to come before the steps, since some of them read the stores directly, as the one that
    // moves a session does.
    batch.publish()
    for (const [directory, events] of directoryEvents) {
      guard('the session index', () => applySessionEventsToIndex(events))
      guard(directory, () => this.#options.onDirectoryEvents(directory, events))
    }
    // In the order they were queued: for a finished message first onMessageEnd, then the
    // completion check, then the followers, because #routeToStore queues those after #apply.
    for (const step of steps) guard('a step', step)
  }

  /**
   * The first stage that takes the event ends its way. Global forms come before the folder is
   * resolved, because the session id they carry is shared and names no folder.
   */
  #route(queueDirectory: string, event: OpenCodeEvent): void {
    if (this.#routeGlobalForm(queueDirectory, event)) return
    const directory = this.sessionDirectories.resolve(queueDirectory, event)
    if (this.#routeNotice(directory, event)) return
    if (event.type === 'permission.asked' && this.#offerPermission(directory, event.properties)) return
    this.#routeToStore(directory, event)
  }

  /**
   * Also serves folders without a store: nothing is applied there, but deletions, listeners and
   * followers are still dealt with.
   */
  #routeToStore(directory: string, event: OpenCodeEvent): void {
    const store = this.#options.registry.getChild(directory)
    if (store) this.#apply({ directory, store }, event)
    else if (event.type === 'session.revert.committed') {
      // #followRevert runs only where there is a store, so here the loader is told directly, with
      // no remaining messages to pass on.
      getMessageLoader()?.invalidateSession({ directory, sessionID: event.properties.sessionID })
    }
    // After #apply, which records the session's folder; the other way round the deleted session
    // would be entered again.
    if (event.type === 'session.deleted') this.#forgetSession(directory, event.properties.sessionID)
    // The letters of an answer concern the store alone, and there are very many of them.
    if (event.type === 'message.part.delta' || event.type === 'message.compaction.delta') return
    const events = this.#directoryEvents.get(directory)
    if (events) events.push(event)
    else this.#directoryEvents.set(directory, [event])
    this.#steps.push(() => tellFollowers(event, directory))
  }

  // ---- events that no store holds

  /** Answers whether it was one. */
  #routeNotice(directory: string, event: OpenCodeEvent): boolean {
    const { registry } = this.#options
    const folder = isRealDirectory(directory) ? directory : null
    if (event.type === 'server.connected') this.#steps.push(() => this.#options.onServerConnected())
    else if (event.type === 'session.forked') void this.#fetchForkedSession(folder, event.properties)
    else if (event.type === 'catalog.updated') scheduleCatalogRefresh(event.properties.kind, registry, folder)
    else if (event.type === 'location.shutdown') {
      // A shutdown of a folder that is not the open one, or that has no store, counts as handled,
      // and the followers are not told.
      if (!folder || folder !== normalizePath(opencodeClient.getDirectory()) || !registry.getChild(folder)) return true
      registry.requestBootstrap({ directory: folder, priority: 'selected', reason: 'location-shutdown', force: true })
    } else if (!isNotice(event)) return false
    this.#steps.push(() => tellFollowers(event, directory))
    return true
  }

  /** The event only names the new session. Whoever makes it in this window knows it already. */
  async #fetchForkedSession(directory: string | null, { sessionID, parentID }: EventProperties<'session.forked'>): Promise<void> {
    const { runtime } = this.#options
    // Without a session index the session counts as unknown and is read.
    const isKnown = () => neighbour('sessionIndex')?.find(sessionID) !== undefined
    if (isKnown() || neighbour('isCreatingSideConversation')?.(parentID)) return
    let changes = 0
    // Counts the patches of this session alone; those of others add 0.
    const stopFollowing = followEvent('session.patched', (change) => void (changes += Number(change.sessionID === sessionID)))
    let info: SessionRecord | null = null
    // What changes while it is read may be missing in the answer. A session that works changes all the time, though.
    for (let tries = 0, seen = -1; seen !== changes && tries < mostReadings; tries += 1) {
      // Starting from -1 forces a first reading. If no patch arrives meanwhile, seen and changes
      // are both 0 and one reading is enough; if one arrives, 0 differs from 1 and it is read
      // again, up to mostReadings times.
      seen = changes
      // A failed reading gives null and is repeated only if a patch came in meanwhile. If the last
      // one fails, no session is announced.
      info = await opencodeClient.getSession(sessionID, directory).catch(() => null)
    }
    stopFollowing()
    // Checked again, since the server may have been switched or the session become known during
    // the wait. It is routed under its own folder, as if OpenCode had sent session.created.
    if (info && runtime.isCurrent() && !isKnown()) this.route(info.directory, [{ type: 'session.created', properties: { info } }])
  }

  /** Forms that belong to no session come without a folder. */
  #routeGlobalForm(directory: string, event: OpenCodeEvent): boolean {
    const { children } = this.#options.registry
    if (event.type === 'form.settled' && event.properties.sessionID === globalFormSessionId) {
      for (const [holder, store] of children) {
        // The event does not say which store holds the form, so each is searched for its id.
        // Stores that do not list it are left alone.
        const forms = this.#batch.stateOf(store).form[globalFormSessionId] ?? []
        if (forms.some(({ id }) => id === event.properties.formID)) this.#routeToStore(holder, event)
      }
      // Handled even if no store had the form, so it never goes on to be resolved by its shared
      // session id.
      return true
    }
    if (event.type !== 'form.created' || event.properties.form.sessionID !== globalFormSessionId) return false
    // With a real folder a global form goes the ordinary way into that folder's store.
    if (isRealDirectory(normalizePath(directory))) return false
    // Only OpenCode knows whose it is.
    for (const [holder, store] of children) if (store.getState().status !== 'loading') this.#options.onGlobalForm(holder, store)
    return true
  }

  /**
   * Answers true as soon as somebody considers the request, before the decision is known. Until
   * then it is in no store, so the user does not see it; a claim that fails counts as refused and
   * brings it to the user.
   */
  #offerPermission(directory: string, request: PermissionRequest): boolean {
    const claim = this.#options.claimPermission(request, directory)
    if (!claim) return false
    void claim
      .catch(() => false)
      .then((isTaken) => {
        if (isTaken || !this.#options.runtime.isCurrent()) return
        // Straight to the store, as #route would offer the request a second time.
        this.#routeToStore(directory, { type: 'permission.asked', properties: request })
        // The batch in which the request came has long been published, so this late event needs a
        // finish of its own; otherwise it would wait for the next call of route.
        this.#finish()
      })
    return true
  }

  // ---- events for a folder's store

  #apply(place: Place, told: OpenCodeEvent): void {
    const { directory, store } = place
    // Contains what earlier events of the same batch have done, which the store itself does not
    // show yet.
    const before = this.#batch.stateOf(store)
    const event = completeEvent(told, before)
    // Part and session are looked up before the event is applied, because afterwards their former
    // values can no longer be read from the batch.
    const partBefore = findPart(before, event)
    const sessionBefore = event.type === 'session.patched' ? findSession(before, event.properties.sessionID) : undefined
    if (watchedTypes.has(event.type)) notifyStoreActivity(store, event)

    bumpSyncCounter('reducerEvents')
    // What is archived elsewhere stays on screen here, and must not go blank until it is read again.
    const isArchivedInSight = isArchiving(event) && listWatchedSessions(store).includes(eventSessionId(event) ?? '')
    // Shallow copies made before the event is applied, so that entries it removes can be put back
    // by the patch below.
    const transcripts = isArchivedInSight ? { message: { ...before.message }, part: { ...before.part } } : null
    const { changed, materialization } = this.#batch.apply(store, event)
    if (transcripts) this.#batch.patch(store, transcripts)
    if (changed) bumpSyncCounter('reducerChangedEvents')
    if (changed) this.#followChange(place, event, partBefore, sessionBefore)
    if (event.type === 'message.updated') {
      // What was sent from here has arrived.
      const { sessionID, id } = event.properties.info
      // Does not depend on `changed`: an echo that equals the message shown here already changes
      // nothing, yet it must end the sending state.
      getMessageLoader()?.optimisticConfirm({ directory, sessionID, messageID: id })
    }
    if (event.type === 'session.revert.committed') this.#followRevert(place, event.properties.sessionID)
    if (materialization) enqueueMaterialization(directory, this.#options.registry, materialization)

    const sessionID = eventSessionId(event)
    // Later events of this session can then be traced to this folder. The id of global forms is
    // left out, as forms in several folders share it.
    if (sessionID && sessionID !== globalFormSessionId) this.sessionDirectories.set(sessionID, directory)
    // Last, because #settle has to see the state that this event leaves behind.
    if (event.type === 'session.idle' || event.type === 'session.error') this.#settle(place, event)
  }

  #followChange(
    { directory, store }: Place,
    event: OpenCodeEvent,
    partBefore: PartRecord | undefined,
    sessionBefore: SessionRecord | undefined,
  ): void {
    const state = this.#batch.stateOf(store)
    switch (event.type) {
      case 'message.part.delta':
      case 'message.part.updated':
      case 'message.parts.replaced':
      case 'message.tool.transition': {
        const { sessionID } = event.properties
        noteChangedParts(store, sessionID, messageIdOf(event))
        if (directory === opencodeClient.getDirectory()) touchStreamingHeartbeat(sessionID)
        const part = event.type === 'message.part.delta' ? undefined : findPart(state, event)
        // Both versions are captured now, so the callback gets the part as of this event even if a
        // later one in the batch replaces it.
        if (part) this.#steps.push(() => this.#options.onPartChange(directory, partBefore, part))
        return
      }
      case 'message.patched':
        if (event.properties.patch.time?.completed !== undefined) this.#followMessageEnd({ directory, store }, event.properties)
        return
      case 'session.patched':
        if (sessionBefore) this.#followSessionPatch({ directory, store }, event, sessionBefore)
    }
  }

  /** What is being loaded may still hold the messages that are gone: it is read again where somebody waits for it. */
  #followRevert({ directory, store }: Place, sessionID: string): void {
    const loader = getMessageLoader()
    // Asked before the loader is invalidated, since that may end the loading state by which a
    // waiting reader is recognised.
    const isWanted = loader?.getSnapshot({ directory, sessionID }).status === 'loading' || listWatchedSessions(store).includes(sessionID)
    // Passes the messages that are left after the revert, taken from the batch because the store
    // still has the old list. Of m1 and m2, reverted to m2, m1 remains.
    loader?.invalidateSession({ directory, sessionID }, this.#batch.stateOf(store).message[sessionID])
    if (isWanted) this.#steps.push(() => void loader?.ensure({ directory, sessionID }))
  }

  #followMessageEnd({ directory, store }: Place, end: EventProperties<'message.patched'>): void {
    const { sessionID, messageID, patch } = end
    const { registry } = this.#options
    this.#steps.push(() => this.#options.onMessageEnd(directory, end))
    // Shell messages are reported through onMessageEnd, but need neither missing parts nor a
    // completion check.
    if (patch.shell) return
    // Applies when the message has no entry at all; an empty list of parts counts as present.
    if (!this.#batch.stateOf(store).part[messageID]) {
      enqueueMaterialization(directory, registry, { reason: 'empty-assistant-message', sessionID, messageID })
    }
    // After a step that only calls tools the session goes on by itself.
    if (patch.finish !== 'tool-calls') this.#steps.push(() => scheduleCompletionStatusCheck(directory, store, sessionID))
  }

  #followSessionPatch(
    { directory, store }: Place,
    event: Extract<OpenCodeEvent, { type: 'session.patched' }>,
    before: SessionRecord,
  ): void {
    const { sessionID, patch } = event.properties
    // Read after #apply has put back the transcripts of an archived session in sight, so the
    // loader gets those messages too.
    const remaining = this.#batch.stateOf(store).message[sessionID]
    if (isArchiving(event)) getMessageLoader()?.invalidateSession({ directory, sessionID }, remaining)
    const target = normalizePath(patch.directory)
    // Ends here for a patch without a folder, or with the one the session already has. A patch
    // from '/held' to '/next' goes on.
    if (!target || target === normalizePath(before.directory)) return
    // The move has to be a step: #apply still records the former folder after this method returns
    // and would overwrite the new one.
    this.#steps.push(() => {
      // Looked up afresh, as a later event of the same batch may have removed the session.
      const session = findSession(store.getState(), sessionID)
      if (!session) return
      neighbour('moveSessionBetweenDirectories')?.(session, directory, target)
      getMessageLoader()?.invalidateSession({ directory, sessionID })
      this.sessionDirectories.set(sessionID, target)
    })
  }

  #forgetSession(directory: string, sessionId: string): void {
    const { runtimeKey } = this.#options.runtime
    this.sessionDirectories.forget(sessionId)
    getMessageLoader()?.forgetSession({ directory, sessionID: sessionId })
    // Folder and loader entries are dropped at once; the other places that keep something about
    // the session follow when the stores are published.
    this.#steps.push(() => forgetDeletedSession({ runtimeKey, directory, sessionId }))
  }

  /** The session has come to rest: whatever still looks like work is none. */
  #settle({ directory, store }: Place, event: Extract<OpenCodeEvent, { type: 'session.idle' | 'session.error' }>): void {
    const { sessionID } = event.properties
    const { registry } = this.#options
    const state = this.#batch.stateOf(store)
    const parentID = findSession(state, sessionID)?.parentID
    // The parent may show the work of this session, so its messages are brought up to date as
    // well.
    if (parentID) enqueueMaterialization(directory, registry, { reason: 'child-session-idle', sessionID: parentID })
    const messageID = findMessageWithOpenTool(state, sessionID)
    if (messageID) enqueueMaterialization(directory, registry, { reason: 'settled-running-tool', sessionID, messageID })

    // An idle event with any other outcome leaves the open message as it is. An interrupted one
    // closes it without an error, while session.error passes its own along.
    const isBroken = event.type === 'session.error' || event.properties.outcome === 'interrupted'
    const error = event.type === 'session.error' ? event.properties.error : undefined
    const closed = isBroken ? closeOpenAssistantMessage(state, sessionID, Date.now(), error) : null
    // Built on the state read above; nothing else writes to the batch in between, so no change is
    // lost.
    if (closed) this.#batch.patch(store, withClosedMessage(state, sessionID, closed))
  }
}

/** OpenCode's event lacks what the server adds to every record that is read. */
function completeEvent(event: OpenCodeEvent, { session }: ChildStoreState): OpenCodeEvent {
  if (event.type !== 'session.created') return event
  const { info } = event.properties
  const known = GlobalSyncState.getState().projects.find(({ id }) => id === info.projectID)
  const sibling = session.find(({ projectID }) => projectID === info.projectID)
  // A project from the global state wins over that of a session in the same store. If neither is
  // found, the field is left out.
  const project = known ? { id: known.id, worktree: known.worktree } : sibling?.project
  // The event's own fields are spread last, so the empty metadata and the found project only fill
  // gaps. The event that was passed in stays unchanged.
  return { type: event.type, properties: { info: { metadata: {}, ...(project && { project }), ...info } } }
}

/** One step that fails must not take the others with it. */
function guard(name: string, step: () => void): void {
  // Catches what the step throws directly. A promise started in it must deal with its own
  // rejection, as the permission claim does.
  try {
    step()
  } catch (error) {
    console.error(`[sync] ${name} could not be handled:`, error)
  }
}

/** Events that only somebody who follows them acts on. */
function isNotice({ type }: OpenCodeEvent): boolean {
  return type === 'mcp.status.changed' || type === 'installation.update-available' || type.startsWith('morvalen.')
}

/** The events by which a reading that is under way is corrected. */
const watchedTypes: ReadonlySet<string> = new Set([
  'session.status',
  'session.idle',
  'session.error',
  'session.patched',
  'session.revert.committed',
  'session.deleted',
  'permission.asked',
  'permission.replied',
  'form.created',
  'form.settled',
])

type PartEvent = Extract<
  OpenCodeEvent,
  { type: 'message.part.delta' | 'message.part.updated' | 'message.parts.replaced' | 'message.tool.transition' }
>

/**
 * An updated part carries the message id within the part; the other three events have it beside
 * their properties.
 */
function messageIdOf(event: PartEvent): string {
  return event.type === 'message.part.updated' ? event.properties.part.messageID : event.properties.messageID
}

/**
 * Undefined for events that name no single part, and also when the message or the part is not
 * held.
 */
function findPart({ part }: ChildStoreState, event: OpenCodeEvent): PartRecord | undefined {
  if (event.type !== 'message.part.updated' && event.type !== 'message.tool.transition') return undefined
  const partID = event.type === 'message.part.updated' ? event.properties.part.id : event.properties.partID
  return part[messageIdOf(event)]?.find(({ id }) => id === partID)
}

/**
 * Relies on the list being in the order that sortedSearch expects; in an unsorted one a session
 * could be missed.
 */
function findSession({ session }: ChildStoreState, sessionID: string): SessionRecord | undefined {
  const { found, index } = sortedSearch(session, sessionID)
  return found ? session[index] : undefined
}

/**
 * A patch that sets archived to null, or leaves it out, is not archiving; a time of 0 would be.
 */
function isArchiving(event: OpenCodeEvent): boolean {
  return event.type === 'session.patched' && event.properties.patch.time?.archived != null
}
