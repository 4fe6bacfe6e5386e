/*
 * Carries out what an extension's page asks of the application and posts the outcome back to its
 * frame. `answerRequest` looks the request type up in one table, checks that the extension is
 * active, then its rights, then whether a user action is needed, and only then runs the entry.
 * Entries act on the window's stores directly or go through `askServer`, and many wait in one of
 * the request lines first. An entry refuses by throwing, which becomes a failed result with a
 * code. Subscriptions outlive their request: their stop functions stay in the frame's map, and
 * their messages are posted for as long as the frame is current.
 */
import type { z } from 'zod'
import {
  type Capability,
  extensionErrors,
  type ExtensionErrorCode,
  farAnswer,
  type FileRequest,
  fileAnswer,
  generateAnswer,
  serviceStatus,
  storageAnswer,
  type StorageRequest,
} from '../../contract/extensions'
import { useConfigStore } from '../../config/config-store'
import { findTextProvider } from '../../config/models/auto-routing'
import { translateNow } from '../../i18n/translate-now'
import { mayLeadTo } from '../../kit/extension-links'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { copyTextToClipboard } from '../../runtime/clipboard'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { setCurrentSession } from '../../sessions/current-session'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { isContextSurfaceMode, pluginSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { setSurfaceNotices } from '../../shell/context-panel/rail-facts-store'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { copyText } from '../../ui/copy-text'
import { openExternalLink } from '../../ui/external-link'
import { toast } from '../../ui/toast'
import { loadPackageFile } from '../embedding/load-package-file'
import { closePopover, noteActivity, openPopover, usePopover } from '../popovers/open-popover'
import { type ContentPlace, findMainComposer } from '../../sessions/drafts/content-place'
import { attachItem, sendPrompt, writeIntoComposer } from '../services/composer'
import { linkExtensionItem } from '../services/link-item'
import { mostInAMinute } from '../services/most-in-a-minute'
import { openExtensionCommit } from '../services/open-commit'
import { followShells, readShellOutput, readShellsSnapshot, stopShell } from '../services/shells'
import { signInFor } from '../services/sign-in'
import { startExtensionSession } from '../services/start-session'
import { followSnapshot, readWorkspaceSnapshot } from '../services/workspace-snapshots'
import { askConnection } from '../state/connections-store'
import { describeLinking, findActiveGuest } from '../state/guests-store'
import { runDeviceStorageRequest } from '../storage/device-storage'
import { inFileLine, inOwnLine, inQuickLine, inSlowLine } from './request-lines'
import {
  ExtensionHostError,
  type ExtensionItem,
  type FrameRequest,
  type FrameSurface,
  type HostMessage,
  type RequestPayload,
  type RequestType,
  type StatusControl,
} from './frame-messages'

/** What a request needs to know of the frame that it came from. */
export type AskingFrame = {
  guestId: string
  /** Of the version that it came with. */
  filesKey: string
  entry: string
  surface: FrameSurface
  /**
   * `popover-open` looks here for whether the pointer is over the frame.
   */
  element: HTMLIFrameElement
  /** The application has put the page together itself, as no frame could load its files then. */
  isLoadedByUs: boolean
  /**
   * Goes along with the calls to the server. While it is null, `open-surface` shows nothing and
   * still succeeds.
   */
  directory: string | null
  /**
   * While it is null, `prompt` fails with `NO_SESSION`, even for text that would only be written
   * into the composer.
   */
  sessionId: string | null
  /** Of what it was asked for in. Left out: the one on screen. */
  composer?: ContentPlace
  /**
   * From the id that the page chose to the function that ends that subscription. Whoever removes
   * an entry has to call its function first, or the subscription goes on with nobody able to stop
   * it.
   */
  subscriptions: Map<string, () => void>
  post(message: HostMessage): void
  /** The frame is still there, and with the rights that it had. */
  isCurrent(): boolean
  /**
   * Left out where the frame can't be dismissed; `close` then succeeds and does nothing.
   */
  onDismiss?(): void
  /**
   * Where it is given, it receives the attached item in place of the composer.
   */
  onAttach?(item: ExtensionItem): void
  onResize?(height: number): void
  /** `dispatch` tells the page that one of them was used. */
  onStatusControls?(controls: readonly StatusControl[], dispatch: (event: { id: string; value?: string }) => void): void
}

/**
 * One entry of the table below. Both conditions may depend on the payload, as one request type can
 * cover a harmless and a more far-reaching use.
 */
type Answer<Type extends RequestType> = {
  /**
   * Undefined means that no right is needed, not that the request is refused.
   */
  right?: Capability | ((payload: RequestPayload<Type>) => Capability | undefined)
  /** Things that change what the user sees or has in hand happen only because of something that the user did. */
  needsUser?: true | ((payload: RequestPayload<Type>, frame: AskingFrame) => boolean)
  /**
   * What it returns or resolves to becomes the payload of the result, and what it throws becomes
   * the error. It runs after the checks, so it can count on an active guest at its start, but not
   * after an await.
   */
  run(payload: RequestPayload<Type>, frame: AskingFrame): unknown
}

/**
 * Counted per frame, over workspace and shell subscriptions together, as both are kept in the same
 * map.
 */
const mostSubscriptions = 32
/** Whoever closes one is rid of it. */
const noteToast = mostInAMinute(30, 'show 30 notices')
/** Enough for one that counts the seconds. */
const noteControls = mostInAMinute(120, 'change its controls 120 times')
/** In bytes, as for a page with all that it names. */
const largestFile = 32 * 1024 * 1024

/**
 * The mapped type asks for an entry for each request type and gives each `run` its own payload
 * type, so a new type of request without an entry doesn't compile.
 */
const answers: { [Type in RequestType]: Answer<Type> } = {
  toast: {
    // `copy` has three forms: true offers the message itself, an object offers its own text, and
    // anything else leaves the button out. An empty text still gets a button, because only null is
    // tested for.
    run: ({ kind, message, copy, persistent }, { guestId }) => {
      noteToast(guestId)
      const text = copy === true ? message : copy ? copy.text : null
      toast[kind](message, {
        // One toast at a time: a page can't bury the window under them.
        id: `extension-${guestId}`,
        description: findActiveGuest(guestId)?.name,
        ...(persistent && { duration: Infinity }),
        ...(text !== null && { action: { label: translateNow('contextPanel.plugin.toast.copy'), onClick: () => void copyText(text) } }),
      })
    },
  },
  'open-url': {
    needsUser: true,
    // The address is checked before anything is asked, so the user never gets a question about
    // something that isn't a web address. A refusal and a failed opening share a code and differ
    // in their message.
    run: async ({ url }, { guestId }) => {
      requireWebAddress(url)
      if (!(await mayLeadTo(url, describeLinking(findActiveGuest(guestId)!))))
        throw new ExtensionHostError('HOST_REJECTED', 'The user does not want to go there.')
      if (!(await openExternalLink(url))) throw new ExtensionHostError('HOST_REJECTED', 'Could not open URL.')
    },
  },
  'open-surface': {
    needsUser: true,
    // The mode has to be a known one and also have a view registered at this moment; a well-formed
    // id alone isn't enough.
    run: ({ surfaceId }, { directory }) => {
      if (!isContextSurfaceMode(surfaceId) || !useContextSurfaceViews.getState().surfaces[surfaceId])
        throw new ExtensionHostError('HOST_REJECTED', 'Unknown surface.')
      if (directory) useUIStore.getState().showContextSurface(directory, surfaceId)
    },
  },
  'open-session': {
    right: 'sessions',
    needsUser: true,
    // Takes the directory from the session found and not from the frame, so a session of another
    // project opens in its own directory.
    run: ({ sessionId }) => {
      const session = useGlobalSessions.getState().entityById.get(sessionId)
      if (!session) throw new ExtensionHostError('NOT_FOUND', 'There is no such session.')
      showChat()
      setCurrentSession(sessionId, session.directory)
    },
  },
  'clipboard-write': {
    needsUser: true,
    run: async ({ text }, { guestId, surface }) => {
      if (!(await copyTextToClipboard(text)).ok) throw new ExtensionHostError('HOST_REJECTED', 'Could not write clipboard.')
      // Nobody sees who has done it, and what was copied before is gone.
      if (surface === 'background')
        toast.info(translateNow('contextPanel.plugin.copied', { name: findActiveGuest(guestId)?.name ?? guestId }), {
          id: `extension-copied-${guestId}`,
        })
    },
  },
  compose: {
    needsUser: true,
    // The default is looked up when the request runs, and only where the frame names no composer
    // of its own.
    run: (payload, { guestId, composer = findMainComposer() }) => writeIntoComposer(composer, guestId, payload),
  },
  attach: {
    needsUser: true,
    run: (item, { guestId, composer = findMainComposer(), onAttach }) => {
      requireWebAddress(item.url)
      if (onAttach) onAttach(item)
      else attachItem(composer.contextTarget, guestId, item)
    },
  },
  prompt: {
    // Only sending needs the right. Without `send` the text is put into the composer, where the
    // user decides what becomes of it.
    right: ({ send }) => (send ? 'prompt' : undefined),
    needsUser: true,
    // A page may name the session it means. If the frame belongs to another one by now, the
    // request fails before anything is sent or written, so text for one conversation doesn't end
    // up in the other. Without a name, the frame's session is taken.
    run: (payload, { guestId, sessionId, directory, composer = findMainComposer() }) => {
      if (!sessionId) throw new ExtensionHostError('NO_SESSION', 'No open session.')
      if (payload.sessionId !== undefined && payload.sessionId !== sessionId)
        throw new ExtensionHostError('NO_SESSION', 'Another session is open by now.')
      if (payload.send) return sendPrompt(payload, sessionId, directory ?? '')
      writeIntoComposer(composer, guestId, { text: payload.text, mode: 'replace' })
      return { sent: 'skipped' }
    },
  },
  'start-session': {
    right: 'sessions',
    run: (payload, { guestId, directory, surface, onDismiss }) => {
      requireWebAddress(payload.url)
      // The right to sessions was checked before; a first text needs the right to prompt as well.
      // This has to come before the start, or a refusal would leave a session behind.
      if (payload.text) requireRight(guestId, 'prompt')
      // A panel can stay beside the session, and who works unseen isn't done yet.
      return startExtensionSession(guestId, payload, directory, surface === 'dialog' || surface === 'popover' ? onDismiss : undefined)
    },
  },
  'session-link': {
    needsUser: true,
    run: (item, { guestId, sessionId, directory }) => {
      requireWebAddress(item.url)
      return linkExtensionItem(guestId, item, sessionId, directory)
    },
  },
  'open-commit': { needsUser: true, run: ({ sha }, { directory }) => openExtensionCommit(sha, directory) },
  close: { run: (_payload, { onDismiss }) => onDismiss?.() },
  'oauth-start': { right: 'network', needsUser: true, run: (_payload, { guestId }) => signInFor(guestId) },
  'oauth-disconnect': { right: 'network', needsUser: true, run: (_payload, { guestId }) => askConnection(guestId, { method: 'DELETE' }) },
  'package-file': {
    run: ({ path }, frame) =>
      inFileLine(frame, async () => {
        // Pages that load their files themselves have no need of it, and large ones would go through the window.
        const answer = frame.isLoadedByUs ? await loadPackageFile(frame.filesKey, path) : null
        // Covers both a frame that loads its own files, where the answer is null, and a load that
        // failed.
        if (!answer?.ok) throw new ExtensionHostError('NOT_FOUND', 'The package has no such file.')
        // Looks at the announced length before the body is read into memory. The limit itself
        // still passes: 33,554,432 bytes are accepted, one more is refused.
        if (Number(answer.headers.get('content-length')) > largestFile)
          throw new ExtensionHostError('HOST_REJECTED', 'This file is too large.')
        return { type: answer.headers.get('content-type') ?? '', bytes: await answer.arrayBuffer() }
      }),
  },
  badge: { run: ({ count }, { guestId }) => setSurfaceNotices(pluginSurfaceMode(guestId), count ?? 0) },
  resize: { run: ({ height }, { onResize }) => onResize?.(height) },
  'status-controls': {
    // The controls stay in the header after this request is answered, so `isCurrent` is asked
    // again at each use and not just now.
    run: ({ controls }, { guestId, onStatusControls, isCurrent, post }) => {
      if (!onStatusControls) throw new ExtensionHostError('UNSUPPORTED', 'This frame has no status header.')
      noteControls(guestId)
      onStatusControls(controls, (event) => isCurrent() && post({ type: 'status-control-event', payload: event }))
    },
  },

  'popover-open': {
    // Where it only shows something beside the pointer, no click has to come first.
    needsUser: ({ focus }, { element }) => focus === true || !element.matches(':hover'),
    // Takes the whole frame, as the popover is tied to its owner; `requireOwnPopover` later
    // compares that owner's guest.
    run: (request, frame) => openPopover(frame, frame.surface, request),
  },
  'popover-close': {
    run: ({ id, reason }, { guestId }) => {
      requireOwnPopover(guestId, id)
      closePopover(reason, id)
    },
  },
  // The page says whether the pointer is on what the popover belongs to; the popover, whether it is on itself.
  'popover-anchor': {
    // The same request serves both sides, and the surface it comes from tells which one is meant.
    // A page can report only on a popover that its own extension has opened.
    run: ({ id, active }, { guestId, surface }) => {
      requireOwnPopover(guestId, id)
      noteActivity(surface === 'popover' ? 'popover' : 'anchor', active)
    },
  },

  storage: {
    // `scope` is split off because it only chooses the place; neither the server nor the device
    // storage gets it as part of the request.
    run: ({ scope, ...request }, frame) => {
      if (scope === 'server') return inQuickLine(frame, () => askServer(frame, 'storage', request, storageAnswer))
      // The identity is put together before the request enters its line, so a wait there can't
      // move it to another runtime or storage. The guest is certain to be found, as
      // `answerRequest` has checked it with no await in between.
      const identity = { runtimeKey: getRuntimeKey(), storageId: findActiveGuest(frame.guestId)!.storageId }
      return inOwnLine(frame, () => runDeviceStorageRequest(identity, request as StorageRequest, frame.isCurrent))
    },
  },
  generate: {
    right: 'model',
    run: (payload, frame) =>
      inSlowLine(frame, () => {
        // Read inside the line's callback, so the choice that counts is the one at the time of the
        // call to the server, not at the time of the request.
        const { currentProviderId, currentModelId } = useConfigStore.getState()
        const preferredProviderID = findTextProvider(currentProviderId)
        const preferred = {
          preferredProviderID,
          preferredModelID: currentModelId || undefined,
          restrictToPreferredProvider: Boolean(preferredProviderID),
        }
        // `preferred` is spread last, so a page can't put in a provider or model of its own under
        // these names. With `house` and `large` chosen, the body gets both and the restriction set
        // to true; if no provider is found, the restriction is false.
        return askServer(frame, 'generate', { ...payload, ...preferred }, generateAnswer)
      }),
  },
  request: {
    right: 'network',
    run: (payload, frame) =>
      inSlowLine(frame, () =>
        askServer(frame, 'request', payload, farAnswer).catch((error: unknown) => {
          // The sign-in may have ended, and the page still believes in it.
          askConnection(frame.guestId).catch(() => {})
          // The page gets the error of its own request. Asking for the connection isn't waited
          // for, and a failure there is swallowed, so it can't take this error's place.
          throw error
        }),
      ),
  },
  'service-request': {
    right: 'service',
    run: (payload, frame) => inSlowLine(frame, () => askServer(frame, 'service/request', payload, farAnswer)),
  },
  'service-status': { run: (_payload, frame) => inQuickLine(frame, () => askServer(frame, 'service/status', undefined, serviceStatus)) },
  // Which of the two rights a path needs is only known where its links are followed.
  'file-read': { run: (payload, frame) => askForFile(frame, { op: 'read', ...payload }) },
  'file-write': { run: (payload, frame) => askForFile(frame, { op: 'write', ...payload }) },
  'file-list': { run: (payload, frame) => askForFile(frame, { op: 'list', ...payload }) },
  'file-stat': { run: (payload, frame) => askForFile(frame, { op: 'stat', ...payload }) },

  'workspace-read': { right: 'sessions', run: (query, { guestId }) => readWorkspaceSnapshot(query, guestId) },
  'workspace-subscribe': {
    right: 'sessions',
    // The page gets no payload back for this, only later messages. Each of them carries
    // `subscriptionId`, by which a page with several subscriptions tells them apart.
    run: ({ subscriptionId, query }, frame) =>
      subscribe(frame, subscriptionId, (tell) => {
        return followSnapshot(
          () => readWorkspaceSnapshot(query, frame.guestId),
          (snapshot) => tell({ type: 'workspace', payload: { subscriptionId, snapshot } }),
        )
      }),
  },
  'workspace-unsubscribe': { run: ({ subscriptionId }, frame) => unsubscribe(frame, subscriptionId) },
  'shells-subscribe': {
    right: 'shells',
    run: ({ subscriptionId, scope }, frame) =>
      subscribe(frame, subscriptionId, (tell) => {
        // Differs from the workspace in its third argument, `followShells`, which is handed over
        // as the source to follow.
        return followSnapshot(
          () => readShellsSnapshot(scope),
          (snapshot) => tell({ type: 'shells', payload: { subscriptionId, snapshot } }),
          followShells,
        )
      }),
  },
  'shells-unsubscribe': { run: ({ subscriptionId }, frame) => unsubscribe(frame, subscriptionId) },
  'shell-output': { right: 'shells', run: (payload, frame) => inQuickLine(frame, () => readShellOutput(payload)) },
  'shell-stop': { right: 'shells', run: ({ shellId }) => stopShell(shellId) },
}

/** `isByUser`: because of a click or key in the page, or while it does what it was asked for. Every request is answered once. */
export async function answerRequest({ type, id, payload }: FrameRequest, isByUser: boolean, frame: AskingFrame): Promise<void> {
  // Has to be taken before the first await: it stands for the runtime that the request was made
  // in, and is compared at the end.
  const runtime = captureRuntime()
  const answer = answers[type] as Answer<RequestType>
  let result: HostMessage
  try {
    if (!findActiveGuest(frame.guestId)) throw new ExtensionHostError('DISABLED', 'Extension is unavailable.')
    // `needsUser` is looked at only after the right, so a page lacking both hears of the missing
    // right. A click never makes up for one.
    const right = typeof answer.right === 'function' ? answer.right(payload) : answer.right
    if (right) requireRight(frame.guestId, right)
    const needsUser = typeof answer.needsUser === 'function' ? answer.needsUser(payload, frame) : answer.needsUser
    if (needsUser && !isByUser) throw new ExtensionHostError('HOST_REJECTED', 'This works only after a click or key press in the page.')
    const given = await answer.run(payload, frame)
    // Only undefined leaves the payload out; null, 0 and an empty text are passed on as they are.
    result = { type: 'result', id, ok: true, ...(given === undefined ? {} : { payload: given }) }
  } catch (error) {
    // Covers the checks above as well as `run`, so a refusal and a failure reach the page in the
    // same form.
    result = { type: 'result', id, ok: false, ...describeError(error) }
  }
  // What was done isn't undone if the frame or the runtime has changed meanwhile; only the result
  // is dropped, so that it doesn't reach a page it wasn't meant for.
  if (runtime.isCurrent() && frame.isCurrent()) frame.post(result)
}

function describeError(error: unknown): { error: string; code: ExtensionErrorCode } {
  if (error instanceof ExtensionHostError) return { error: error.message, code: error.code }
  // The message of an unexpected error stays here, and the page gets a general one instead.
  if (!(error instanceof ServerCallError)) return { error: 'Extension operation failed.', code: 'HOST_REJECTED' }
  // A code from the server is passed on only if it is one of `extensionErrors`. With an unknown
  // one the message stays and the code becomes `HOST_REJECTED`, so pages meet no code outside the
  // contract.
  return {
    error: error.message || 'Extension operation failed.',
    code: extensionErrors.find((code) => code === error.code) ?? 'HOST_REJECTED',
  }
}

/**
 * Reads the rights afresh from the store, so one that was withdrawn counts from the next request
 * on. A guest that isn't active fails here too, since undefined isn't true.
 */
function requireRight(guestId: string, right: Capability): void {
  if (!findActiveGuest(guestId)?.granted.includes(right)) {
    throw new ExtensionHostError('NOT_GRANTED', `This extension has no right to do that: it lacks "${right}".`)
  }
}

function requireOwnPopover(guestId: string, id: string): void {
  const { open } = usePopover.getState()
  // Both have to match, as ids are chosen by the pages and two extensions may use the same one.
  // With no popover open, the first comparison fails already. The answer doesn't tell whether
  // another extension's popover is open.
  if (open?.owner.guestId !== guestId || open.request.id !== id) throw new ExtensionHostError('NOT_FOUND', 'There is no such popover.')
}

function requireWebAddress(text: string): void {
  if (!URL.canParse(text) || !/^https?:$/.test(new URL(text).protocol))
    throw new ExtensionHostError('HOST_REJECTED', 'URL must be http or https.')
}

/**
 * The guest's id comes from the frame and not from the payload, so a page can't speak for another
 * extension. It is encoded to stay a single part of the path: `a/b` becomes `a%2Fb`. Without a
 * body no method is given either.
 */
function askServer<Schema extends z.ZodType>({ guestId, directory }: AskingFrame, call: string, body: object | undefined, schema: Schema) {
  const options = body ? { method: 'POST', body } : {}
  return callServer(`/api/guests/${encodeURIComponent(guestId)}/${call}`, schema, { ...options, directory })
}

function askForFile(frame: AskingFrame, request: FileRequest) {
  // All four file requests share this way and differ only in `op`; the entries name no right of
  // their own for them.
  return inQuickLine(frame, () => askServer(frame, 'files', request, fileAnswer))
}

function subscribe(frame: AskingFrame, id: string, start: (tell: (message: HostMessage) => void) => () => void): void {
  // Comes before the count, so a page that holds 32 subscriptions can still renew one of them
  // under its id. The old one ends even if the new one then fails to start.
  unsubscribe(frame, id)
  if (frame.subscriptions.size >= mostSubscriptions)
    throw new ExtensionHostError('HOST_REJECTED', `At most ${mostSubscriptions} subscriptions per frame.`)
  // `start` runs before the entry is stored, so if it throws, nothing stays in the map. Messages
  // are checked against the frame one by one, as they can arrive long after the request.
  frame.subscriptions.set(
    id,
    start((message) => frame.isCurrent() && frame.post(message)),
  )
}

function unsubscribe({ subscriptions }: AskingFrame, id: string): void {
  // An unknown id is no error, which lets `subscribe` call this without looking first, and lets a
  // page unsubscribe twice.
  subscriptions.get(id)?.()
  subscriptions.delete(id)
}
