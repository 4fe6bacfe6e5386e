/*
 * Drives the session store through a faked fetch, in which the session check gets whatever
 * answerCheck says and every other call gets 401. A refused ordinary call therefore reaches the
 * watcher, which starts a check, whose answer moves the state. The store is one for all tests, so
 * each has to leave it at "ok" for the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../lib/pause'
import { setRuntimeEndpoint } from './endpoint'
import { installDesktopShell } from './hosts/test-desktop-shell'
import { runtimeFetch } from './request'
import { checkSessionAuth, SessionAuthState, watchSessionAuth } from './session-auth-store'

let answerCheck: () => Promise<number>

// Without this, the refused calls below would start no check.
watchSessionAuth()

beforeEach(() => {
  vi.stubGlobal('fetch', async (address: string) => {
    const isCheck = address.endsWith('/auth/session')
    return new Response('{}', { status: isCheck ? await answerCheck() : 401 })
  })
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test' })
})

afterEach(() => vi.unstubAllGlobals())

const state = () => SessionAuthState.getState().state

test('a refused call makes the window ask whether its session is over, and whether it is valid again', async () => {
  answerCheck = async () => 401
  await runtimeFetch('/api/config')
  await vi.waitFor(() => expect(state()).toBe('expired'))
  answerCheck = async () => 200
  // This call is refused too, and that is what starts the second check; its 200 then lifts
  // "expired".
  await runtimeFetch('/api/config')
  await vi.waitFor(() => expect(state()).toBe('ok'))
})

test('whoever asks while somebody else does gets the same answer', async () => {
  answerCheck = () => pause(20).then(() => 401)
  void checkSessionAuth()
  // Joins the check begun above, which is registered before the first call returns.
  await checkSessionAuth()
  expect(state()).toBe('expired')
  SessionAuthState.getState().markAuthenticated()
})

test('the refusal of a server that the window has left says nothing about the next one', async () => {
  let refuse = (_status: number) => {}
  answerCheck = () => new Promise((resolve) => (refuse = resolve))
  await runtimeFetch('/api/config')
  // The check holds a guard for the first server, so the 401 that comes after this is dropped
  // before the state is touched.
  setRuntimeEndpoint({ apiBaseUrl: 'https://two.test' })
  refuse(401)
  await pause(20)
  expect(state()).toBe('ok')
})

test('a refusal from before somebody signed in does not sign them out again', async () => {
  const refuse: (() => void)[] = []
  answerCheck = () => new Promise((resolve) => refuse.push(() => resolve(401)))
  // The check has to begin while the state is not "ok": only then does a 401 that finds it "ok"
  // count as outdated and make the check ask again.
  SessionAuthState.getState().requestAuthentication()
  const check = checkSessionAuth()
  await vi.waitFor(() => expect(refuse).toHaveLength(1))
  SessionAuthState.getState().markAuthenticated()
  // Set before the old refusal is let go, so that the repeated question gets 200.
  answerCheck = async () => 200
  refuse[0]!()
  await check
  expect(state()).toBe('ok')
})

test('a window whose token has ended by the sign-in of another one takes the newer token, once that is saved, and is not locked', async () => {
  const host = { id: 'desk', label: 'Desk', url: 'https://one.test', clientToken: 'older' }
  const shell = installDesktopShell({ hosts: [host], defaultHostId: 'desk' })
  vi.stubGlobal(
    'fetch',
    async (_address: string, init?: RequestInit) =>
      new Response('{}', { status: new Headers(init?.headers).get('authorization') === 'Bearer newer' ? 200 : 401 }),
  )
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test', runtimeKey: 'host:desk', clientToken: 'older' })
  const check = checkSessionAuth()
  // Longer than the first look for a newer token, shorter than the second that waits 1000 ms: the
  // token saved now is found by that one.
  await pause(200)
  host.clientToken = 'newer'
  await check
  // The 200 shows that later calls carry the newer token as well.
  expect([state(), (await runtimeFetch('/api/config')).status]).toEqual(['ok', 200])
  shell.remove()
})
