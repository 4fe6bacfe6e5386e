/*
 * Runs several simulated browser windows in one process against one test server. Each openPage
 * call loads the app's modules afresh, so a page has stores of its own, while `storage` stands for
 * the localStorage that pages share. The tests play scripts in sessions through the server's agent
 * client and poll describe() until the marks of a page match. Pages register themselves in
 * `pages`, which is emptied after each test.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { installTestNetwork, openTestServer, type TestServer } from '../../sync/test-window'

// What the sidebar, the tabs and the dock show of sessions that nobody looks at: the same in every window, after a reload and
// after an outage.

const toasts = vi.hoisted(() => ({ shown: [] as string[] }))
// vi.mock is hoisted above the imports, so the array that its factory uses has to come from
// vi.hoisted. Toasts of all pages land in that one array, in the order in which they were raised.
vi.mock('../../ui/toast', () => ({
  toast: {
    info: (title: string, { id }: { id: string }) => void toasts.shown.push(`${title} ${id}`),
    dismiss: (id: string) => void toasts.shown.push(`dismiss ${id}`),
  },
}))

/**
 * Shared by all tests of the file: sessions of earlier tests are interrupted but not deleted.
 */
let server: TestServer
/** Of the browser in which pages open now. */
let storage: Map<string, string>
/**
 * The windows that receive storage events; a closed page is taken out.
 */
let windows: EventTarget[]

beforeAll(async () => {
  installTestNetwork()
  server = await openTestServer()
})

beforeEach(() => {
  storage = new Map()
  windows = []
  // Emptied in place, because the mock keeps writing to this same array.
  toasts.shown.length = 0
})

afterEach(async () => {
  // splice(0) hands over the pages and empties the list in one step, so the next test starts
  // without any.
  for (const page of pages.splice(0)) page.close()
  // A session with an open question stays at work and would otherwise turn up in `atWork` of the
  // next test.
  for (const sessionID of Object.keys(await server.agent.session.active())) await server.agent.session.interrupt({ sessionID })
})

afterAll(async () => {
  await server.close()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

const pages: { close(): void }[] = []

/** Another window of the same browser: modules and state of its own, one storage for all. */
async function openPage({ lists = true } = {}) {
  // Serves as the page's `window` and as its identity: like a browser, setItem notifies the other
  // windows but not the one that wrote.
  const own = new EventTarget()
  // These methods look up `storage` at each call, so assigning another map also redirects pages
  // that are already open.
  const localStorage = {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem(key: string, value: string) {
      storage.set(key, value)
      for (const other of windows) if (other !== own) other.dispatchEvent(Object.assign(new Event('storage'), { key }))
    },
    removeItem: (key: string) => void storage.delete(key),
  }
  windows.push(own)
  // Has to precede the imports below, which would otherwise return the modules of the page before.
  vi.resetModules()
  // The stubs are global: once another page opens, code of an older page that looks up `window`
  // gets the newer one.
  vi.stubGlobal('window', Object.assign(own, { localStorage, location: new URL(server.address()) }))
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible', hasFocus: () => true }))
  const { setRuntimeEndpoint } = await import('../../runtime/endpoint')
  setRuntimeEndpoint({ apiBaseUrl: server.address() })
  // The last import, register, is loaded only for its effects and therefore has no name here.
  const [{ opencodeClient }, { WindowSync }, { loadSessions }, activity, notices, requests, config, permissions, answers, catchUp] =
    await Promise.all([
      import('../../runtime/opencode/client'),
      import('../../sync/window-sync'),
      import('./load-sessions'),
      import('../../sync/activity/session-status-store'),
      import('../../sync/activity/session-notification-store'),
      import('../../sync/requests/pending-requests-store'),
      import('../../config/config-store'),
      import('../../sync/requests/permission-store'),
      import('../sending/answer-requests'),
      import('./session-catch-up'),
      import('../register'),
    ])
  config.useConfigStore.setState({ isConnected: true, hasEverConnected: true })
  const sync = new WindowSync()
  // Nothing of the project is on screen.
  const stops = [sync.mount(), sync.connect({ sdk: opencodeClient.getSdkClient(), transport: 'ws' })]
  // loadSessions never rejects, so a failed listing shows only in later expectations.
  if (lists) await loadSessions()
  const page = {
    catchUp: catchUp.catchUpWithSessions,

    /** Sessions by what their marks say. */
    describe() {
      // The stores are those imported for this page, so two pages can be compared with each other.
      const { activeSessionIds, observedById } = activity.useSessionStatusStore.getState()
      const { index } = notices.useSessionNotificationStore.getState()
      return {
        atWork: [...activeSessionIds],
        failed: [...observedById].flatMap(([id, { outcome }]) => (outcome === 'failed' ? id : [])),
        completed: [...observedById].flatMap(([id, { outcome }]) => (outcome === 'completed' ? id : [])).sort(),
        unseen: index.session.unseenCount,
        unseenErrors: index.session.unseenHasError,
        waiting: [...requests.usePendingRequestsStore.getState().bySession.keys()],
      }
    },
    see: notices.markSessionNotificationsViewed,
    requests: requests.usePendingRequestsStore,
    setMode: permissions.usePermissionStore.getState().setSessionMode,
    getMode: permissions.usePermissionStore.getState().getSessionMode,
    respond: answers.respondToPermission,
    // Stops in reverse order, the connection before the mount. The page stays in `pages`, so one
    // that a test closes itself is closed again by afterEach.
    close() {
      windows = windows.filter((other) => other !== own)
      for (const stop of stops.toReversed()) stop()
    },
  }
  pages.push(page)
  return page
}

const newSession = async (model = 'instant') => {
  const location = { directory: server.project }
  return (await server.agent.session.create({ location, model: { providerID: 'demonstration', id: model } })).id
}
/**
 * Resolves without waiting for an open question to be answered, hence the polling after it.
 */
const play = (sessionID: string, script: string) => server.agent.session.command({ sessionID, name: 'show', text: script })

test('every window of a browser shows what ended unseen until it is seen in one of them, also after a reload', async () => {
  const [edited, failed, asking] = await Promise.all([newSession(), newSession(), newSession()])
  const [first, second] = [await openPage(), await openPage()]
  await Promise.all([play(edited, 'edit'), play(failed, 'error'), play(asking, 'question')])
  // A question keeps its session at work, so `asking` is both at work and waiting, and only the
  // two sessions that ended count as unseen.
  const marks = {
    atWork: [asking],
    failed: [failed],
    completed: [edited],
    unseen: { [edited]: 1, [failed]: 1 },
    unseenErrors: { [failed]: true },
    waiting: [asking],
  }
  await expect.poll(() => [first.describe(), second.describe()], { timeout: 15_000 }).toEqual([marks, marks])
  second.close()
  // A new page on the same storage amounts to a reload.
  const reloaded = await openPage()
  await expect.poll(() => reloaded.describe()).toEqual(marks)
  reloaded.see(edited)
  // Not polled: the storage event is dispatched synchronously, so the other window has to agree as
  // soon as see() returns.
  expect([first, reloaded].map((page) => page.describe().unseen)).toEqual([{ [failed]: 1 }, { [failed]: 1 }])
})

test('what waits for the user is known before the sessions are listed', async () => {
  const [asking, ended] = await Promise.all([newSession(), newSession()])
  const before = await openPage()
  await Promise.all([play(asking, 'question'), play(ended, 'edit')])
  // Both marks have to exist before the next page opens on the same storage.
  await expect.poll(() => before.describe(), { timeout: 10_000 }).toMatchObject({ waiting: [asking], unseen: { [ended]: 1 } })
  const page = await openPage({ lists: false })
  await page.catchUp()
  // Of sessions that are not listed yet nothing is forgotten.
  expect(page.describe()).toMatchObject({ atWork: [asking], waiting: [asking], unseen: { [ended]: 1 } })
})

test('another device does not point out what was seen here', async () => {
  const session = await newSession()
  const here = await openPage()
  const browser = storage
  storage = new Map()
  // With an empty map this page plays the second device, which has thus been opened once before
  // the session ends.
  await openPage()
  const other = storage
  for (const page of pages.splice(0)) if (page !== here) page.close()
  storage = browser
  // The loop above emptied `pages`; `here` goes back in so that afterEach closes it.
  pages.push(here)

  await play(session, 'edit')
  await expect.poll(() => here.describe().unseen, { timeout: 10_000 }).toEqual({ [session]: 1 })
  storage = other
  const before = await openPage()
  // Shows that the other device does point out the session as long as nobody has seen it.
  await expect.poll(() => before.describe().unseen).toEqual({ [session]: 1 })
  before.close()
  here.see(session)
  // The page opened next can learn of the viewing from the server only once it is recorded there.
  await expect.poll(async () => (await server.agent.session.get({ sessionID: session })).time.viewed).toBeGreaterThan(0)
  storage = other
  const after = await openPage()
  // Seeing a session clears its unseen mark but not its outcome, so it still counts as completed.
  await expect.poll(() => after.describe()).toMatchObject({ completed: expect.arrayContaining([session]), unseen: {} })
})

test('an outage hides neither an end nor a question', async () => {
  const [ended, failed, asking] = await Promise.all([newSession('swift'), newSession(), newSession()])
  const page = await openPage()
  // Streams for two seconds, so that the session is still at work when the restart begins.
  await play(ended, 'stream seconds=2 rate=100')
  await expect.poll(() => page.describe().atWork).toEqual([ended])
  await server.restart(async () => {
    await Promise.all([play(failed, 'error'), play(asking, 'question')])
    const outcome = async () => (await server.agent.session.get({ sessionID: ended })).outcome
    // Holds the callback until the session has ended, so that its end falls into the outage and
    // not after it.
    await expect.poll(outcome, { timeout: 10_000 }).toBe('succeeded')
  })
  await expect
    .poll(() => page.describe(), { timeout: 20_000 })
    .toMatchObject({
      atWork: [asking],
      failed: expect.arrayContaining([failed]),
      unseen: { [ended]: 1, [failed]: 1 },
      waiting: [asking],
    })
})

test('a permission request is announced once, and not at all where the user allowed everything', async () => {
  const [asking, trusting] = await Promise.all([newSession(), newSession()])
  const page = await openPage()
  // Collects each session that ever had a pending request; polling could miss one that appears
  // only briefly.
  const waited = new Set<string>()
  page.requests.subscribe(({ bySession }) => [...bySession.keys()].forEach((id) => waited.add(id)))
  // Set before the script runs, so that its request already meets the "auto" mode.
  await page.setMode(trusting, 'auto')
  expect([asking, trusting].map((id) => page.getMode(id))).toEqual(['ask', 'auto'])
  await Promise.all([play(trusting, 'permission'), play(asking, 'permission')])

  const open = () => page.requests.getState().bySession.get(asking)?.permissions[0]?.id
  await expect.poll(open, { timeout: 10_000 }).toBeDefined()
  const first = open()!
  await page.respond(asking, first, 'once')
  // The answered request has to be gone at once. The script then asks again under another id,
  // which the next poll waits for.
  expect(open()).not.toBe(first)
  await expect.poll(open, { timeout: 10_000 }).toBeDefined()
  // Switches while the second request is open; the session can only complete if that one is
  // settled too.
  await page.setMode(asking, 'auto')
  await expect.poll(() => page.describe().completed, { timeout: 20_000 }).toEqual(expect.arrayContaining([asking, trusting]))
  expect([...waited]).toEqual([asking])
  // Matches title and id together, so a second toast for the same request would make the count 2.
  expect(toasts.shown.filter((toast) => toast === `Permission needed permission-${asking}:${first}`)).toHaveLength(1)
  expect(toasts.shown).toContain(`dismiss permission-${asking}:${first}`)
})
