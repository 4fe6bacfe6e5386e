/*
 * Runs each session operation round after round, with the switch one request later every time,
 * until the operation ends before the switch comes. A stubbed fetch counts down the answers of the
 * test server and moves the window at zero; requests to the other address end in the stub, which
 * notes changes in strays, as the composer subscription does with texts. The flows share one
 * server and one session, while comeBack opens a new window for each round.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { pause } from '../lib/pause'
import { type RuntimeApis, setActiveRuntimeApis } from '../runtime/apis'
import { getApiBaseUrl, getRuntimeKey } from '../runtime/endpoint'
import { createFilesApi } from '../runtime/files/files-api'
import type { SessionRecord } from '../runtime/opencode/records'
import {
  installTestNetwork,
  openTestServer,
  openWindow,
  type TestServer,
  type TestWindow,
  useServer as moveToServer,
} from '../sync/test-window'
import { identityOfDraftKey } from './drafts/composer-drafts'
import { useComposerInputStore } from './drafts/composer-input-store'
import { createSession } from './operations/create-session'
import { setCurrentSession } from './current-session'
import { useGlobalSessions } from './lists/global-sessions'
import { loadSessions, refreshSessionsForDirectories } from './lists/load-sessions'
import { moveSession } from './operations/move-session'
import { renameSessionAndRefresh } from './operations/rename-session'
import { clearSessionRevert, forkSessionAfterMessage, forkSessionAtMessage, revertToMessage } from './sending/revert-and-fork'
import { openNewSessionDraft } from './drafts/session-draft'
import { createSessionFromDraftPlace, prepareChatDraftDirectory } from './drafts/start-session'
import { archiveSession, archiveSessions, deleteSession, restoreSessions } from './operations/session-lifecycle'
import { updateSessionMetadata } from './metadata/session-metadata'
import { runSessionRetention } from './operations/session-retention'
import { useSessionUiStore } from './session-ui-store'
import { comeToRest, makeSession, openSessionWindow, readTranscript, send } from './test-session-window'

// The window moves to another server in the midst of an operation, after each of its requests in turn. Nothing of the old
// server may then reach the new one, neither its stores nor itself.

const elsewhere = 'http://elsewhere.invalid'
let server: TestServer
let page: TestWindow
let session: SessionRecord
let messageIDs: string[]

/** Changes that reached the other server. */
let strays: string[] = []
/**
 * Infinity stays Infinity when counted down, so nothing switches during setup, comeBack or a
 * flow's preparation.
 */
let requestsUntilSwitch = Infinity

beforeAll(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  installTestNetwork()
  // Taken before the stub replaces it; the wrapper would otherwise call itself.
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (input: RequestInfo | URL, init?: RequestInit) => {
    const address = input instanceof Request ? input.url : String(input)
    const method = input instanceof Request ? input.method : (init?.method ?? 'GET')
    if (address.startsWith(elsewhere)) {
      // Reads are let through, since a window may well ask its new server for things; only what
      // would change something there counts.
      if (method !== 'GET' && !address.includes('/auth/')) strays.push(`${method} ${address}`)
      return new Response('{}', { status: 503 })
    }
    const response = await fetch(input, init)
    // The answer is already here but not yet handed over, so the caller goes on with old data at
    // the new server. Further requests count below zero, and the switch happens just once a round.
    if (--requestsUntilSwitch === 0) moveToServer(elsewhere)
    return response
  })
  server = await openTestServer()
  page = await openSessionWindow(server)
  session = await makeSession('Talk')
  for (const text of ['first', 'second']) {
    await send(session, text)
    await comeToRest(page, session)
  }
  // The flows pick their messages by place in this list, 0 and 2, which is why each prompt comes
  // to rest before the next is sent.
  messageIDs = page.sync.registry.getState(server.project)!.message[session.id]!.map(({ id }) => id)
})

afterAll(async () => {
  page.close()
  await server.close()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

setActiveRuntimeApis({ files: createFilesApi({ getDirectory: () => null }) } as RuntimeApis)

/**
 * Also loads the transcript, because both forks throw before their first request when the message
 * isn't in the store.
 */
async function comeBack(): Promise<void> {
  page.close()
  moveToServer(server.address())
  page = openWindow(server.project)
  await loadSessions()
  await page.sync.loader.ensure({ directory: server.project, sessionID: session.id })
}

/**
 * Read only when the flow runs, as comeBack has loaded the lists anew by then.
 */
const known = () => useGlobalSessions.getState().entityById.get(session.id)!

/**
 * The requests of prepare aren't counted. It undoes what the round before may have done on the
 * server, such as restoring a session that is to be archived again.
 */
type Flow = [name: string, run: () => Promise<unknown>, prepare?: () => Promise<unknown>]

/**
 * What one flow leaves on the server the next one finds, so the order matters: deleting stands
 * last, as the others need the session.
 */
const flows: Flow[] = [
  ['listing all sessions', () => loadSessions()],
  ['listing a folder', () => refreshSessionsForDirectories([server.project])],
  ['creating', () => createSession({ title: 'New', directory: server.project })],
  [
    'creating in the place of a draft',
    async () => {
      // Opened within run and not in prepare, so that a request it may cause counts too.
      openNewSessionDraft({ directoryOverride: server.project })
      await createSessionFromDraftPlace({ title: 'Drafted', directory: server.project })
    },
  ],
  [
    'making the folder of a chat',
    async () => {
      openNewSessionDraft({ target: 'chat' })
      await prepareChatDraftDirectory()
    },
  ],
  ['sending', () => send(session, 'third', [{ text: 'attached' }])],
  ['renaming', () => renameSessionAndRefresh(session.id, 'Talk')],
  ['changing metadata', () => updateSessionMetadata(session.id, null, () => ({ morvalen: { pinned: true } }))],
  ['reverting', () => revertToMessage(session.id, messageIDs[2]!)],
  ['clearing a revert', () => clearSessionRevert(session.id)],
  ['forking after a message', () => forkSessionAfterMessage(session.id, messageIDs[0]!)],
  ['forking at a message', () => forkSessionAtMessage(session.id, messageIDs[2]!)],
  ['moving', () => moveSession(known(), server.project, server.project)],
  ['archiving', () => archiveSession(session.id), () => restoreSessions([session.id])],
  ['archiving many', () => archiveSessions([session.id]), () => restoreSessions([session.id])],
  ['restoring', () => restoreSessions([session.id]), () => archiveSession(session.id)],
  ['cleaning up', () => runSessionRetention({ force: true })],
  ['deleting', () => deleteSession(session.id)],
]

/** What is put into the composer at the other server. */
useComposerInputStore.subscribe(({ handoffs }) => {
  // A text under a key of the old server is no stray, as it waits there for the way back. Looking
  // at every change also catches a text that is gone again by the end of the round.
  const isStray = [...handoffs.keys()].some((key) => identityOfDraftKey(key).runtimeKey === getRuntimeKey())
  if (getApiBaseUrl() === elsewhere && isStray) strays.push('a text for the composer')
})

test.each(flows)('%s', async (_name, run, prepare) => {
  // A flow with three requests is cut after the first, the second and the third; in round 4 the
  // count stops at 1, and the test is done.
  for (let requests = 1; requests < 30; requests++) {
    await comeBack()
    await prepare?.()
    setCurrentSession(session.id, server.project)
    // Emptied after the preparation, so that nothing late from the round before is blamed on this
    // one.
    strays = []
    requestsUntilSwitch = requests
    // Rejecting is a proper way to stop after a switch; only the traces that are left count.
    await run().catch(() => {})
    // Has to be read before the count is reset in the next line.
    const isOver = requestsUntilSwitch > 0
    requestsUntilSwitch = Infinity
    if (isOver && getApiBaseUrl() !== elsewhere) {
      // A flow that asks nothing would end in round 1 without ever having met a switch.
      expect(requests).toBeGreaterThan(1)
      return
    }
    // Gives work that the flow didn't wait for the time to leave its traces before they are looked
    // for.
    await pause(20)
    const { activeSessions, archivedSessions } = useGlobalSessions.getState()
    // The other server answers everything with 503, so whatever is listed here could only have
    // come from the old one.
    expect([activeSessions, archivedSessions]).toEqual([[], []])
    expect([...page.sync.registry.children.values()].flatMap((store) => store.getState().session)).toEqual([])
    expect(readTranscript(page, session)).toEqual([])
    // The session was made current before the run, so null shows that the switch has let go of it.
    expect(useSessionUiStore.getState().currentSessionId).toBeNull()
    expect(strays).toEqual([])
  }
})
