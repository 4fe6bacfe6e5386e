/*
 * Puts a test window in front of a test server and gives tests the steps of a session's life: make
 * one, send to it, wait for it to rest, read what the window holds. Opening comes first, as it
 * sets the module-wide project folder that new sessions fall back on. The list helpers flatten the
 * window's lists into plain sorted titles, which can then be compared with the server's own
 * listing.
 */
import { expect, vi } from 'vitest'
import { useConfigStore } from '../config/config-store'
import { getRuntimeKey } from '../runtime/endpoint'
import { opencodeClient } from '../runtime/opencode/client'
import type { SessionRecord } from '../runtime/opencode/records'
import { openWindow, type TestServer, type TestWindow, useServer as moveToServer } from '../sync/test-window'
import { createSession } from './operations/create-session'
import { useGlobalSessions } from './lists/global-sessions'
import { loadSessions } from './lists/load-sessions'
import './register'
import { sendPromptOptimistic } from './sending/optimistic-prompt'

// For tests only: a window with its sessions, at a whole server with the demonstration agent.

export async function openSessionWindow(server: TestServer): Promise<TestWindow> {
  // Set before the first session is made below, because makeSession reads it as the default
  // folder.
  project = server.project
  moveToServer(server.address())
  useConfigStore.setState({ isConnected: true, hasEverConnected: true })
  const page = openWindow(server.project)
  await makeSession('Keeps the project known')
  // Polls for up to ten seconds; the sessions are loaded only once the project's bootstrap is
  // complete.
  await vi.waitFor(() => expect(page.sync.registry.getBootstrapState(server.project)).toBe('complete'), 10_000)
  await loadSessions()
  return page
}

let project = ''

/** In the server's project, unless another folder is named. */
export async function makeSession(title: string, fields: Parameters<typeof createSession>[0] = {}): Promise<SessionRecord> {
  // The spread comes last, so a caller's directory, model or even title wins over these defaults.
  const session = await createSession({ title, directory: project, model: { providerID: 'demonstration', modelID: 'instant' }, ...fields })
  expect(session).not.toBeNull()
  return session!
}

export function send({ id, directory }: SessionRecord, text: string, context: { text: string }[] = []): Promise<void> {
  // Read once, so that the optimistic entry and the request it leads to name the same runtime.
  const runtimeKey = getRuntimeKey()
  return sendPromptOptimistic({
    runtimeKey,
    sessionId: id,
    directory,
    content: text,
    context,
    send: (messageId, items) => opencodeClient.sendMessage({ runtimeKey, id, directory, text, messageId, context: items }),
  })
}

/** The texts of a session's messages, as the window holds them. */
export function readTranscript(page: TestWindow, { id, directory }: SessionRecord): string[] {
  const state = page.sync.registry.getState(directory)
  return (state?.message[id] ?? []).map((message) => {
    const parts = state?.part[message.id] ?? []
    // A message without a text of its own is read from its text parts; others are dropped. Text
    // "a", a part of another type, then text "b" from the assistant gives "assistant: a b".
    return `${message.role}: ${'text' in message ? message.text : parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join(' ')}`
  })
}

export async function comeToRest(page: TestWindow, { id, directory }: SessionRecord): Promise<void> {
  await vi.waitFor(async () => {
    // Both must hold in the same attempt: the server has noted an idle time, and the window no
    // longer shows the session as busy. A session without any status in the window passes too.
    expect((await opencodeClient.getSession(id, directory)).time.idle).toBeDefined()
    expect(page.sync.registry.getState(directory)?.session_status[id]?.type).not.toBe('busy')
  }, 30_000)
}

/** What every list of the window says, title by title. */
export function describeLists(page: TestWindow) {
  const titles = (sessions: readonly SessionRecord[]) => sessions.map(({ title }) => title).sort()
  const { activeSessions, archivedSessions, structure } = useGlobalSessions.getState()
  return {
    active: titles(activeSessions),
    archived: titles(archivedSessions),
    folders: [...structure.activeIdsByDirectory].map(([folder, ids]) => [folder, ids.length]).sort(),
    stores: [...page.sync.registry.children].flatMap(([folder, store]) => {
      const { session, sessionTotal } = store.getState()
      const children = session.filter(({ parentID }) => parentID).length
      // Child sessions are added to the total so that it can be compared with the number of
      // titles: three sessions, one of them a child, match when sessionTotal is 2. Folders without
      // sessions are left out.
      return session.length > 0 ? [{ folder, titles: titles(session), total: sessionTotal + children }] : []
    }),
  }
}

/** Every list must settle to what the server says, and a fresh listing must then change nothing any more. */
export async function expectListsOfServer(page: TestWindow): Promise<void> {
  const { sessions } = await opencodeClient.listSessionsPage({ global: true, limit: 500 })
  const titles = (isArchived: boolean) => {
    return sessions
      .filter(({ time }) => (time.archived !== undefined) === isArchived)
      .map(({ title }) => title)
      .sort()
  }
  await vi.waitFor(() => {
    const { active, archived, stores } = describeLists(page)
    expect([active, archived]).toEqual([titles(false), titles(true)])
    // Compared as sorted lists with duplicates kept, so an active session missing from the folder
    // stores, or held by two of them, fails here.
    expect(stores.flatMap((store) => store.titles).sort()).toEqual(active)
    expect(stores.map(({ total }) => total)).toEqual(stores.map((store) => store.titles.length))
  }, 5_000)
  const before = describeLists(page)
  await loadSessions()
  expect(describeLists(page)).toEqual(before)
}
