/*
 * Runs the settings record against two pretended servers on a fake clock, and checks what reaches
 * each server, what the callers are told and what ends up in the stores. Two delays explain the
 * times in the tests: a save goes out 200 ms after the last change, and its answer comes 50 ms
 * later unless a test slows it down. Each test opens a page with modules of its own. The servers'
 * records, the logs of requests and the status for saves are shared variables, set anew before
 * each test and changed midway to play a server that fails or differs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SettingsRecord } from '../../contract/settings'
import { pause } from '../../lib/pause'

// The record's whole way, from a control's change to the server and back into the stores.

type Sent = { server: string; body: SettingsRecord; keepalive: boolean }

/** Two servers behind `fetch`, each with a record of its own; they answer 50 ms after a request. */
let records: Record<string, Record<string, unknown>>
let reads: string[]
let sent: Sent[]
/**
 * Holds for PUT only; reads answer 200 whatever stands here. It is looked at when the request
 * arrives, so changing it later leaves an answer already under way as it was.
 */
let saveStatus: number

async function answer(input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
  const url = new URL(String(input))
  if (url.pathname !== '/api/config/settings') return new Response(null, { status: 404 })
  const record = records[url.hostname] ?? {}
  const status = init.method === 'PUT' ? saveStatus : 200
  if (init.method !== 'PUT') reads.push(url.hostname)
  else {
    const body = JSON.parse(String(init.body)) as SettingsRecord
    sent.push({ server: url.hostname, body, keepalive: init.keepalive === true })
    // The body is merged in, so keys it doesn't name stay. A save that fails is still listed in
    // `sent` but leaves the record alone.
    if (status === 200) Object.assign(record, body)
  }
  // Taken before the pause: the answer shows the record as it stood at the request, and knows
  // nothing of what is stored in the 50 ms after.
  const text = JSON.stringify(record)
  await pause(50)
  return new Response(text, { status })
}

/**
 * The modules keep their state in variables of their own, such as the waiting changes and the
 * failed keys. Resetting the registry and importing afterwards gives each test a page without
 * leftovers; an import at the top of the file would share one instance among them.
 */
async function openPage() {
  vi.resetModules()
  // A bare event target is enough for the code under test, and lets the tests dispatch `online`
  // and `pagehide` themselves.
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  vi.stubGlobal('fetch', answer)
  const { setRuntimeEndpoint } = await import('../endpoint')
  const { getLocalStorage } = await import('../storage')
  const settings = await import('./settings-record')
  const switchTo = (host: string) => setRuntimeEndpoint({ apiBaseUrl: `http://${host}`, runtimeKey: host })
  switchTo('one')
  return { ...settings, switchTo, getLocalStorage }
}

beforeEach(() => {
  vi.useFakeTimers()
  // Failed loads and saves warn on the console, and several tests provoke them.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  records = { one: { gitmojiEnabled: false, fontSize: 130 }, two: {} }
  reads = []
  sent = []
  saveStatus = 200
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('changes that come together are sent together, and all their callers hear the same', async () => {
  const page = await openPage()
  const first = page.updateSettings({ gitmojiEnabled: true })
  await vi.advanceTimersByTimeAsync(100)
  const second = page.updateSettings({ defaultAgent: 'build', fontSize: 110, enterprisePolicy: null })
  expect(page.getSettingsSaveState()).toBe('saving')
  // The second change at 100 ms has started the wait again: at 299 ms nothing has gone out, at 300
  // ms both changes go, and at 350 ms the answer is there.
  await vi.advanceTimersByTimeAsync(199)
  expect(sent).toEqual([])
  await vi.advanceTimersByTimeAsync(60)
  // `fontSize` and `enterprisePolicy` are missing from the body because only saveable settings are
  // sent.
  expect(sent.map(({ body }) => body)).toEqual([{ gitmojiEnabled: true, defaultAgent: 'build' }])
  expect(await Promise.all([first, second])).toEqual([{ ok: true }, { ok: true }])
  expect(page.getSettingsSaveState()).toBe('idle')
})

test('what the server has already is not sent', async () => {
  const page = await openPage()
  // The clock has to move while the load is awaited; awaiting the load alone would never end,
  // since its answer hangs on a fake timer.
  await Promise.all([page.loadSettings(), vi.advanceTimersByTimeAsync(60)])
  const changed = page.updateSettings({ gitmojiEnabled: true })
  const changedBack = page.updateSettings({ gitmojiEnabled: false })
  // Both callers are answered without the clock moving: after the change back nothing differs from
  // the server's `false`, so there is nothing to wait for.
  expect(await Promise.all([changed, changedBack])).toEqual([{ ok: true }, { ok: true }])
  expect(await page.updateSettings({ fontSize: 90, unknownKey: 1 } as SettingsRecord)).toEqual({ ok: true })
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent).toEqual([])
  expect(page.getSettingsSaveState()).toBe('idle')
})

test('loads that run together share a request, and a fresh record is not asked for again', async () => {
  const page = await openPage()
  const loads = Promise.all([page.loadSettings(), page.loadSettings()])
  await vi.advanceTimersByTimeAsync(60)
  const [left, right] = await loads
  expect(left).toEqual({ gitmojiEnabled: false, fontSize: 130 })
  expect(right).toEqual(left)
  void page.updateSettings({ gitmojiEnabled: true })
  // The change is still unsent, yet the record handed out already has it on top of what the server
  // last answered.
  expect(await page.loadSettings()).toMatchObject({ gitmojiEnabled: true })
  expect(reads).toEqual(['one'])
})

test('a change made while an answer is on its way survives that answer', async () => {
  const page = await openPage()
  let agent = ''
  page.registerSettingBinding('defaultAgent', { read: () => agent, write: (value) => (agent = value) })
  // Sets the store and reports the change in one step, as a control would.
  const choose = (value: string) => page.updateSettings({ defaultAgent: (agent = value) })

  const load = page.loadSettings()
  void choose('first')
  await vi.advanceTimersByTimeAsync(60)
  expect(await load).toMatchObject({ defaultAgent: 'first' })

  // Now at 210 ms: the save of 'first' left at 200 ms and is answered at 250 ms. 'second' is
  // chosen in between, so the answer that says 'first' must not be written into the store.
  await vi.advanceTimersByTimeAsync(150)
  expect(sent).toHaveLength(1)
  void choose('second')
  await vi.advanceTimersByTimeAsync(60)
  expect(agent).toBe('second')
  await vi.advanceTimersByTimeAsync(300)
  expect(records.one?.defaultAgent).toBe('second')
})

test('going back to a value while the save of another is on its way saves it again', async () => {
  const page = await openPage()
  // Answers now take 400 ms, longer than the 320 ms between changes, so saves overlap.
  vi.stubGlobal('fetch', async (...request: Parameters<typeof answer>) => {
    const response = await answer(...request)
    await pause(350)
    return response
  })
  // The changes come at 0, 320 and 640 ms and are sent 200 ms later each. At 640 ms the server's
  // last answer, from 600 ms, says 'first' while 'second' is still on its way. Comparing with that
  // answer alone would drop the third change and leave 'second' on the server.
  for (const defaultAgent of ['first', 'second', 'first']) {
    void page.updateSettings({ defaultAgent })
    await vi.advanceTimersByTimeAsync(320)
  }
  await vi.advanceTimersByTimeAsync(1000)
  expect(records.one?.defaultAgent).toBe('first')
})

test('what could not be saved goes out with the next change, or when the server is back', async () => {
  const page = await openPage()
  let agent = ''
  page.registerSettingBinding('defaultAgent', { read: () => agent, write: (value) => (agent = value) })
  const choose = (value: string) => page.updateSettings({ defaultAgent: (agent = value) })
  const hasFailed = () => page.hasFailedSettings(['defaultAgent'])

  saveStatus = 500
  const failed = choose('build')
  await vi.advanceTimersByTimeAsync(400)
  expect(await failed).toEqual({ ok: false })
  // A minute without any new change doesn't clear the error: the failed value is kept and still
  // counts as failed.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([page.getSettingsSaveState(), hasFailed()]).toEqual(['error', true])
  // What another window has changed comes in, and leaves this one's choice.
  const loaded = page.loadSettings()
  await vi.advanceTimersByTimeAsync(60)
  expect(await loaded).toMatchObject({ defaultAgent: 'build' })

  saveStatus = 200
  void page.updateSettings({ gitmojiEnabled: true })
  await vi.advanceTimersByTimeAsync(300)
  expect(records.one).toMatchObject({ defaultAgent: 'build', gitmojiEnabled: true })
  expect([agent, page.getSettingsSaveState(), hasFailed()]).toEqual(['build', 'idle', false])

  saveStatus = 500
  void choose('plan')
  await vi.advanceTimersByTimeAsync(400)
  saveStatus = 200
  // Sends at once: 60 ms suffice for request and answer, where a normal change would still be
  // waiting out its 200 ms.
  window.dispatchEvent(new Event('online'))
  await vi.advanceTimersByTimeAsync(60)
  expect([records.one?.defaultAgent, page.getSettingsSaveState()]).toEqual(['plan', 'idle'])
})

test('a change whose failure is heard of late never comes back over a newer one', async () => {
  const page = await openPage()
  vi.stubGlobal('fetch', async (...request: Parameters<typeof answer>) => {
    const response = await answer(...request)
    await pause(350)
    return response
  })
  saveStatus = 500
  // Sent at 200 ms and bound to fail, but the failure is heard of only at 600 ms. By then 'new',
  // sent at 520 ms, is on its way.
  void page.updateSettings({ defaultAgent: 'old' })
  await vi.advanceTimersByTimeAsync(320)
  saveStatus = 200
  void page.updateSettings({ defaultAgent: 'new' })
  await vi.advanceTimersByTimeAsync(1000)
  // Failed changes travel with the next one, so 'old' would go out here and overwrite 'new' if its
  // late failure had put it back among the waiting changes.
  void page.updateSettings({ gitmojiEnabled: true })
  await vi.advanceTimersByTimeAsync(1000)
  expect(records.one).toMatchObject({ defaultAgent: 'new', gitmojiEnabled: true })
})

test('a value that the server refuses keeps no other from being saved', async () => {
  const page = await openPage()
  vi.stubGlobal('fetch', (...[input, init]: Parameters<typeof answer>) => {
    // Refuses whichever body contains `defaultAgent`. The two changes first go out together and
    // are refused together, so `gitmojiEnabled` can only be saved by being sent again without the
    // other.
    saveStatus = String(init?.body).includes('defaultAgent') ? 400 : 200
    return answer(input, init)
  })
  const refused = page.updateSettings({ defaultAgent: 'build' })
  const others = page.updateSettings({ gitmojiEnabled: true })
  await vi.advanceTimersByTimeAsync(1000)
  expect(await Promise.all([refused, others])).toEqual([{ ok: false }, { ok: true }])
  expect(records.one?.gitmojiEnabled).toBe(true)
  expect(page.hasFailedSettings()).toBe(true)
})

test('what one server has refused is not sent to the next one', async () => {
  const page = await openPage()
  saveStatus = 400
  void page.updateSettings({ gitmojiEnabled: true, defaultAgent: 'build' })
  // The save left at 200 ms and its refusal arrives at 250 ms, so the window changes server in
  // between. Sending the values again one by one would now reach 'two'.
  await vi.advanceTimersByTimeAsync(210)
  page.switchTo('two')
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent.map(({ server }) => server)).toEqual(['one'])
})

test('a change belongs to the server it was made for', async () => {
  const page = await openPage()
  const change = page.updateSettings({ gitmojiEnabled: true })
  const load = page.loadSettings()
  page.switchTo('two')
  // Less than the usual 200 ms: leaving a server sends what waits for it at once, and still to
  // that server.
  await vi.advanceTimersByTimeAsync(60)
  expect(sent).toEqual([{ server: 'one', body: { gitmojiEnabled: true }, keepalive: false }])
  // The server has stored the change, but the window left before the answer, so the caller is not
  // told of a success.
  expect(await change).toEqual({ ok: false })
  expect(await load).toBeNull()

  void page.updateSettings({ gitmojiEnabled: true })
  // The same server by another way: nothing begins anew.
  page.switchTo('two')
  await vi.advanceTimersByTimeAsync(300)
  expect(records.two).toEqual({ gitmojiEnabled: true })
})

test.each([
  ['a small change', 'short', true],
  ['one that browsers refuse to send on', 'x'.repeat(64 * 1024), false],
])('a page that goes away still sends %s', async (_name, responseStyleCustomInstructions, keepalive) => {
  const page = await openPage()
  // Imported after `openPage`, so that it is the same module instance the page's own code uses.
  const { createWebRuntimeApis, setActiveRuntimeApis } = await import('../apis')
  setActiveRuntimeApis(createWebRuntimeApis())
  void page.updateSettings({ responseStyleCustomInstructions })
  // The clock isn't moved and nothing is awaited before the check: the request has to start within
  // the event itself, as a closing page gets no later turn. In the second case the 65,536
  // characters and the JSON around them exceed the limit for `keepalive`, so it is sent without.
  window.dispatchEvent(new Event('pagehide'))
  expect(sent).toEqual([{ server: 'one', body: { responseStyleCustomInstructions }, keepalive }])
})

test('once a device has its own sizes, the answer to a save no longer brings those of others', async () => {
  const page = await openPage()
  let fontSize = 100
  page.registerSettingBinding('fontSize', { read: () => fontSize, write: (value) => (fontSize = value) })
  // The mark is kept per server, here for 'one'. That server's record says 130, and the store
  // keeps its 100.
  page.getLocalStorage().setItem('morvalen.deviceSeeded.v1:one', '1')
  void page.updateSettings({ defaultAgent: 'build' })
  await vi.advanceTimersByTimeAsync(300)
  expect(fontSize).toBe(100)

  // 'two' has no such mark, so its size is still taken over.
  page.switchTo('two')
  records.two = { fontSize: 130 }
  void page.updateSettings({ defaultAgent: 'build' })
  await vi.advanceTimersByTimeAsync(300)
  expect(fontSize).toBe(130)
})
