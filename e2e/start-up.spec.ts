/*
 * Checks how the window starts, what it shows when a start fails, and how it behaves in a desktop
 * shell, on a touch screen and on a phone. The usual path is to open a page, wait in `expectReady`
 * for a flag on `window`, and then look at the result. What must be in place before the page's own
 * code runs goes in beforehand, through init scripts and routes. Failures are staged by aborting
 * or answering server calls, and long waits are shortened with a clock that has to be installed
 * before the page is opened.
 */
import type { Page } from '@playwright/test'
import { join } from 'node:path'
import { projectIdForPath } from '../src/contract/projects'
import { needChromium, openDevtools, skipFirefox } from './engine'
import { hostOf, useHost } from './hosts'
import { connectAgent } from './prompt'
import { startServer } from './server'
import { expect, test } from './shared-server'
import { openWay } from './way'
import { createRepository } from './workspace'

/** The window can be worked with. */
async function expectReady(page: Page): Promise<void> {
  // Only `true` itself counts: as long as the flag is missing, the wait goes on.
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
}

/**
 * Must be called before `goto`, since the listeners hear only what happens after them. The
 * returned array goes on filling, so a test can look at it again after each step.
 */
function collectComplaints(page: Page): string[] {
  const complaints: string[] = []
  page.on('console', (message) => {
    if (['error', 'warning'].includes(message.type())) complaints.push(message.text())
  })
  page.on('pageerror', (error) => complaints.push(error.message))
  page.on('response', (response) => {
    if (response.status() >= 400) complaints.push(`${response.status()} ${response.url()}`)
  })
  return complaints
}

test('the window gets ready, twice, and has nothing to complain about', async ({ page }) => {
  const complaints = collectComplaints(page)
  // Both visits use the same page, so the second one meets the storage and the service worker of
  // the first.
  for (const visit of ['first', 'with what the first one left']) {
    await test.step(visit, async () => {
      await page.goto('/')
      await expectReady(page)
      await expect(page).toHaveTitle(/Morvalen$/)
      // Requests that start after the window is ready can still fail, so the list is checked only
      // once the network is quiet.
      await page.waitForLoadState('networkidle')
      expect(complaints).toEqual([])
    })
  }
  // `ready` settles only when there is an active worker, so this also waits until it has been
  // installed.
  expect(await page.evaluate(async () => (await navigator.serviceWorker.ready).active?.scriptURL)).toContain('/sw.js')
})

test('an older browser that refuses to keep anything shows the window all the same', async ({ page }) => {
  // Runs before any script of the page, which therefore never sees the methods that are deleted
  // here and has to do without them or bring its own.
  await page.addInitScript(() => {
    for (const [owner, name] of [
      [URL, 'canParse'],
      [AbortSignal, 'any'],
      [Element.prototype, 'checkVisibility'],
    ] as const)
      Reflect.deleteProperty(owner, name)
    // Used as a getter, it throws as soon as `localStorage` is named, before any method of it is
    // called. A `try` around `getItem` alone would help only if the property is read inside it,
    // too.
    const refuse = () => {
      throw new DOMException('The operation is insecure.', 'SecurityError')
    }
    for (const name of ['localStorage', 'sessionStorage']) Object.defineProperty(window, name, { get: refuse, configurable: true })
    window.BroadcastChannel = refuse as unknown as typeof BroadcastChannel
  })
  await page.goto('/')
  await expectReady(page)
  await expect(page.getByRole('textbox', { name: 'Message' })).toBeVisible()
  // What is asked for with a time limit can still be given up before.
  const reason = await page.evaluate(() => {
    // `AbortSignal.any` was deleted above, so this tries out what the page has put in its place.
    // The time limit is ten minutes: within the test, only the abort by hand can be the reason.
    const question = new AbortController()
    const limited = AbortSignal.any([question.signal, AbortSignal.timeout(600_000)])
    question.abort('given up')
    return limited.reason as string
  })
  expect(reason).toBe('given up')
})

test('the first screen is drawn whole, from files that the page names itself', async ({ page, server }) => {
  await page.addInitScript(() => {
    const places = ['[data-left-sidebar] button', '.mv-header button', '[data-chat-column]']
    // Takes one picture, at the first change after which a workspace row is in the document. The
    // callback runs before the browser paints that change, so `missing` names what a user would
    // not have seen in the first drawing.
    new MutationObserver((_changes, observer) => {
      if (!document.querySelector('[data-workspace-row]')) return
      // Without this, every later change would overwrite the picture.
      observer.disconnect()
      const missing = places.filter((place) => !document.querySelector(place))
      const scripts = performance
        .getEntriesByType('resource')
        .map(({ name }) => name)
        .filter((name) => name.endsWith('.js'))
      const column = document.querySelector('[data-chat-column]')
      // The right edge is kept as a number, to be compared with the edge once the window is ready.
      const place = [column?.getAttribute('data-composer-place'), column?.getBoundingClientRect().right]
      Reflect.set(window, 'firstPicture', { missing, scripts, place })
    }).observe(document, { childList: true, subtree: true })
    addEventListener('morvalen:app-ready', () => {
      // Resource entries appear only when a file has arrived. The preload links also show the
      // scripts that were asked for and are still on their way.
      const links = document.querySelectorAll<HTMLLinkElement>('link[rel="modulepreload"]')
      Reflect.set(
        window,
        'scriptsUntilReady',
        [...links].map(({ href }) => new URL(href).pathname),
      )
    })
  })
  const readFirstPicture = () => page.evaluate(() => Reflect.get(window, 'firstPicture') as { scripts: string[] })
  // The page as the server sent it. A script whose path is not in this text was asked for by
  // another script, not by the page itself.
  const html = await (await page.goto('/'))!.text()
  await expectReady(page)
  const picture = await readFirstPicture()
  // What stands beside the chat has its place from the beginning: the composer doesn't jump aside.
  const findEnd = () => page.locator('[data-chat-column]').evaluate((column) => column.getBoundingClientRect().right)
  // `findEnd` measures the column now, the picture holds its edge from the first drawing: if both
  // agree, nothing has pushed it aside in between.
  expect(picture).toMatchObject({ missing: [], place: ['centred', await findEnd()] })
  expect(picture.scripts.filter((address) => !html.includes(new URL(address).pathname))).toEqual([])
  expect(picture.scripts.length).toBeLessThan(20)
  // Too much? Look for a new static import that only a menu, a dialog or a session needs, and see src/ui/late-module.ts.
  const kilobytes = await page.evaluate((scripts) => {
    // `transferSize` is what came over the network, packed and with headers. It is 0 for a file
    // from the cache, which would keep any limit without measuring anything, hence the check that
    // the sum is above 0.
    const sizes = scripts.map((address) => (performance.getEntriesByName(address)[0] as PerformanceResourceTiming).transferSize)
    return sizes.reduce((sum, size) => sum + size) / 1024
  }, picture.scripts)
  expect(kilobytes).toBeGreaterThan(0)
  // The sum was divided by 1024, so 400 stands for 409,600 bytes.
  expect(kilobytes, 'packed script of the first screen').toBeLessThanOrEqual(400)

  // A window that takes longer than a second begins with the late files all the same: then it gets another try.
  await expect(async () => {
    // The init script runs again with each reload, so a new try reads a new list and not that of
    // the failed one.
    await page.reload()
    await expectReady(page)
    const scripts = await page.evaluate(() => Reflect.get(window, 'scriptsUntilReady') as string[])
    expect(
      scripts.filter((path) => !html.includes(path)),
      'fetched before the window was ready',
    ).toEqual([])
  }).toPass()

  // A link never shows the screen of a new session on its way.
  await page.goto(`/?session=${await createSession(server.address)}`)
  await expectReady(page)
  // This picture is that of the latest load. With a session in the address the composer is
  // `floating` from the first drawing on, where the empty screen had it `centred`.
  expect(await readFirstPicture()).toMatchObject({ missing: [], place: ['floating', await findEnd()] })
})

test('far from its server, a window has the newest sessions before it asks for the files of what may be opened later', async ({ page }) => {
  await page.addInitScript(() => {
    const read = performance.getEntriesByType.bind(performance)
    // Makes the page believe that its own answer took 1000 ms, from `requestStart` to
    // `responseStart`. `toJSON` is needed because the values of an entry are getters of its
    // prototype, which spreading the entry itself would not copy.
    const farPage = { ...read('navigation')[0]?.toJSON(), requestStart: 0, responseStart: 1000 }
    performance.getEntriesByType = (type) => (type === 'navigation' ? [farPage] : read(type))
  })
  const steps: string[] = []
  // Matches the list of sessions only if no `directory=` follows: `/api/session?limit=5` is held
  // up, `/api/session?directory=/a` is not.
  await page.route(/\/api\/session\?(?!.*directory=)/, async (route) => {
    // The half second gives the late files time to overtake the list. `sessions` is noted after
    // it, so files that did not wait would stand first in `steps`.
    await page.waitForTimeout(500)
    steps.push('sessions')
    await route.continue()
  })
  page.on('request', (request) => request.url().includes('/assets/late.') && steps.push('files'))
  // Nobody waits for a list that takes seconds: then it gets another try.
  await expect(async () => {
    // Emptied in place, because both listeners hold this very array. Steps left over from a failed
    // try would otherwise decide the next one.
    steps.length = 0
    await page.goto('/')
    // A set of two means that both kinds have been seen, however often each of them came.
    await expect.poll(() => new Set(steps).size).toBe(2)
    expect(steps[0]).toBe('sessions')
  }).toPass({ timeout: 60_000 })
})

/** Opens the window with nothing but the files that its page names. Answers what lets the others through. */
async function openWithoutLateFiles(page: Page): Promise<() => void> {
  const html = await (await page.request.get('/')).text()
  let release = () => {}
  // The function given to a promise runs at once, so `release` is already the real one when it is
  // returned.
  const released = new Promise<void>((resolve) => (release = resolve))
  await page.route('**/assets/*.js', async (route) => {
    // A script that the page names goes straight through, the others wait for the same promise.
    // Once it is settled, later ones pass without waiting.
    if (!html.includes(new URL(route.request().url()).pathname)) await released
    await route.continue()
  })
  await page.goto('/')
  await expectReady(page)
  return release
}

test('what is typed and pressed before the late files have arrived is not lost', async ({ page }) => {
  const complaints = collectComplaints(page)
  const prompt = page.locator('[data-chat-input="true"]').getByRole('textbox')

  await test.step('a press opens its menu, and the button stays the same', async () => {
    const release = await openWithoutLateFiles(page)
    // A text that only the later files have would show as its key.
    expect(await page.locator('body').ariaSnapshot()).not.toMatch(/\b[a-z]\w+(\.[a-z]\w+){2,}/)
    // A handle stays with this one element, where a locator would look for it anew. If the late
    // files put another button in its place, the check of `aria-expanded` below would read the old
    // one and fail.
    const button = await page.getByRole('button', { name: /^Agent/ }).elementHandle()
    const place = await prompt.boundingBox()
    await button!.click()
    // Typed while the menu cannot be there yet. The letters have to be kept and then lead to the
    // entry Plan.
    await page.keyboard.type('pl')
    release()
    await expect(page.getByRole('menuitemradio', { name: /Plan/ })).toBeFocused()
    await expect(prompt.locator('.cm-placeholder')).toBeVisible()
    expect(await button!.getAttribute('aria-expanded')).toBe('true')
    await page.keyboard.press('Escape')
    // Before the late files the field is a plain one with a value. `contenteditable` tells that
    // the editor has taken over, and it must stand in exactly the same place.
    await expect(prompt).toHaveAttribute('contenteditable', 'true')
    expect(await prompt.boundingBox()).toEqual(place)
  })

  await test.step('the editor takes over text, caret and focus, but not from an input method', async () => {
    const release = await openWithoutLateFiles(page)
    await page.keyboard.type('one three')
    // One press for each of the five letters, which puts the caret between `one ` and `three`.
    for (const _ of 'three') await page.keyboard.press('ArrowLeft')
    const devtools = await openDevtools(page)
    // Begins a composition and leaves it open, as an input method does while the user is still
    // choosing a character.
    await devtools.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
    release()
    // A tooltip trigger shows that the late files are at work. The field must still be the plain
    // one then, because exchanging it would break off the composition.
    await page.waitForFunction(() => document.querySelector('[data-base-ui-tooltip-trigger]'))
    await expect(prompt).toHaveValue('one にthree')
    // Ends the composition: `二` replaces `に`, and now the editor may take over. The caret stands
    // behind the new character, so typing ` and ` makes `one 二 and three`.
    await devtools.send('Input.insertText', { text: '二' })
    await expect(prompt).toHaveAttribute('contenteditable', 'true')
    await page.keyboard.type(' and ')
    await expect(prompt).toHaveText('one 二 and three')
  })
  expect(complaints).toEqual([])
})

test('a second window comes back to the session of the first, and each then goes its own way', async ({ page, context, server }) => {
  const [one, other] = await Promise.all([createSession(server.address), createSession(server.address)])
  await page.goto(`/?session=${one}`)
  await expectReady(page)
  const second = await context.newPage()
  // No session is named here. The window can know of the first one only through what the two pages
  // share in their context.
  await second.goto('/')
  await expectReady(second)
  await expect(second).toHaveURL(new RegExp(one))
  // The id is sent with a space on either side, and has to lead to its session all the same.
  await second.evaluate((sessionId) => {
    window.dispatchEvent(new CustomEvent('morvalen:open-session', { detail: { sessionId: ` ${sessionId} ` } }))
  }, other)
  await expect(second).toHaveURL(new RegExp(other))
  // The first window must not follow the second, although they share their storage.
  await expect(page).toHaveURL(new RegExp(one))
})

async function createSession(address: string): Promise<string> {
  // Asks the server directly, without a page. The empty object leaves the title and everything
  // else to the server.
  const answer = await fetch(`${address}/api/session`, { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{}' })
  return ((await answer.json()) as { data: { id: string } }).data.id
}

test(
  'a notice reaches the user outside the page, and leads back to its session',
  { tag: '@whole-browser' },
  async ({ page, context, server }) => {
    skipFirefox(page, 'it shows no notices without a screen')
    await context.grantPermissions(['notifications'])
    const agent = connectAgent(server.address, server.home)
    await page.goto('/')
    await expectReady(page)
    // Reads the titles of the notices from the service worker's registration, so it finds those
    // shown outside the page and not the ones drawn inside it.
    const shown = () =>
      page.evaluate(async () => (await (await navigator.serviceWorker.ready).getNotifications()).map(({ title }) => title))
    await page.keyboard.press('ControlOrMeta+p')
    await page.getByRole('dialog').getByRole('combobox').fill('notifications')
    await page.getByRole('option', { name: 'Turn notifications on' }).click()
    await expect(page.getByText('Notifications are on')).toBeVisible()
    // The user turns to another program. In the first second of a first visit the page itself would show the notice.
    await page.evaluate(async () => {
      await navigator.serviceWorker.ready
      // Replaces the browser's answer for this page only, so that the page takes itself for one
      // that nobody is looking at.
      document.hasFocus = () => false
    })
    const session = await agent.createSession({ title: 'Build' })
    await agent.show(session, 'markdown')
    await expect.poll(shown).toEqual(['Done: Build'])

    // `timeOrigin` is set anew with each load, so the same number after the click proves that the
    // page was not loaded again.
    const loadedAt = await page.evaluate(() => performance.timeOrigin)
    // That of an earlier test may still be there.
    await context
      .serviceWorkers()
      .at(-1)!
      .evaluate(async () => {
        // The code runs in the worker, but is type-checked as page code, which doesn't know these
        // names.
        const worker = globalThis as unknown as { registration: ServiceWorkerRegistration; NotificationEvent: typeof Event } & EventTarget
        const [notification] = await worker.registration.getNotifications()
        // A notice of the system lies outside the page, where Playwright can't press it. The
        // worker gets the event of such a click instead.
        worker.dispatchEvent(new worker.NotificationEvent('notificationclick', { notification } as EventInit))
      })
    await expect(page).toHaveURL(new RegExp(session))
    // Loaded anew, it would have lost what was open and half typed in it.
    expect(await page.evaluate(() => performance.timeOrigin)).toBe(loadedAt)
  },
)

test('the window says that its server is away, and goes on by itself when that is back', async ({ page, server }) => {
  // The page reaches the server through a way of its own. Cutting it takes the server from this
  // page, while the server itself runs on.
  const way = await openWay(Number(new URL(server.address).port))
  await page.goto(way.address)
  await expectReady(page)
  const notice = page.getByText('The server does not answer')
  await way.cut()
  await expect(notice).toBeVisible()
  await way.mend()
  // Nothing is pressed or reloaded: the page has to notice by itself, and gets more time for it
  // than an expectation usually has.
  await expect(notice).toBeHidden({ timeout: 20_000 })
  await way.cut()
})

// ---- a start that fails

const serverCalls = /\/(api|auth|health)(\/|\?|$)/

/** Moves the page's clock on until it has tried long enough. */
async function expectFailure(page: Page, title: string): Promise<void> {
  const heading = page.getByRole('heading', { name: title })
  // Needs `page.clock.install()` before the page is opened. It goes in steps, because
  // `fastForward` fires a due timer at most once: a retry that sets the next timer needs another
  // round. The loop has no end of its own, so if the heading never comes, the time limit of the
  // test ends it.
  while (!(await heading.isVisible())) await page.clock.fastForward(4_000)
}

test('a window without a server says so beside what is written, and starts when the server is there', async ({ page }) => {
  await page.clock.install()
  // An aborted call fails like a broken connection, without any status. The pattern leaves scripts
  // and styles alone: it matches `/health` and `/api/session`, but not `/healthy`.
  await page.route(serverCalls, (route) => route.abort())
  await page.goto('/')
  const field = page.getByRole('textbox', { name: 'Message', exact: true })
  await field.fill('Half a thought')
  await expectFailure(page, 'Morvalen could not start')
  await expect(page.getByText('The server does not answer.')).toBeVisible()
  // The failure appears beside the field and must neither empty it nor take the focus away.
  await expect(field).toHaveText('Half a thought')
  await expect(field).toBeFocused()

  await page.getByRole('listitem').filter({ hasText: 'could not start' }).getByRole('button', { name: 'Try again' }).click()
  await expect(page.getByRole('button', { name: 'Trying…' })).toBeDisabled()
  // The button was still disabled under the aborted calls. From here on they reach the server, and
  // the start has to succeed without another press.
  await page.unroute(serverCalls)
  await page.clock.resume()
  await expectReady(page)
  await expect(page.getByRole('heading', { name: 'Morvalen could not start' })).toBeHidden()
})

test('a start that fails names what is wrong with OpenCode', async ({ page }) => {
  await page.clock.install()
  // Here the server answers, but reports that OpenCode is not healthy, unlike in the test before,
  // where no call gets through.
  await page.route('**/api/opencode/health*', (route) => route.fulfill({ status: 503, json: { healthy: false } }))
  await page.route('**/health', (route) => {
    const lastOpenCodeLaunchDiagnostics = { launchedAt: '', sourceBinary: '/opt/opencode/bin/opencode' }
    return route.fulfill({ json: { isOpenCodeReady: false, lastOpenCodeError: 'Port 4096 is taken', lastOpenCodeLaunchDiagnostics } })
  })
  await page.goto('/')
  // Long before that it says why.
  const notice = page.getByRole('region', { name: /Notices/ }).getByText('Port 4096 is taken')
  // Each try moves the clock on by half a second and looks for only 100 ms, so the notice is found
  // before the far larger steps of `expectFailure` begin.
  await expect(async () => {
    await page.clock.fastForward(500)
    await expect(notice).toBeVisible({ timeout: 100 })
  }).toPass()
  await expectFailure(page, 'Morvalen could not start')
  // Both values come from the answer to `/health` above, the path first and then the error.
  await expect(page.getByRole('definition')).toHaveText(['/opt/opencode/bin/opencode', 'Port 4096 is taken'])
})

test('a start that fails names a server that is too old', async ({ page }) => {
  await page.clock.install()
  await page.route('**/api/opencode/health*', (route) => route.fulfill({ status: 503, json: { healthy: false } }))
  // This answer makes the difference from the test before: the same failing health call now leads
  // to a title about the server's age.
  await page.route('**/api/version', (route) => route.fulfill({ json: { version: '0.0.9', compatibility: { capabilities: [] } } }))
  await page.goto('/')
  await expectFailure(page, 'The server is too old')
  await expect(page.getByText('Morvalen 0.0.9')).toBeVisible()
})

test('an OpenCode that is too old can be exchanged at once', async ({ page }) => {
  await page.route('**/api/opencode/health*', (route) => route.fulfill({ status: 503, json: { healthy: false } }))
  const report = {
    state: 'incompatible',
    installation: 'local',
    binary: '/opt/opencode/bin/opencode',
    minimumVersion: '2.0.12',
    canInstall: false,
  }
  let version = '1.9.0'
  // The answer is put together anew for each request, so a later change of `version` shows up in
  // the next one.
  await page.route('**/api/opencode/compatibility', (route) => route.fulfill({ json: { ...report, version } }))
  await page.goto('/')
  // A version 1 has a dialog of its own, while an early version 2 gets the one about its age
  // further down.
  await expect(page.getByRole('dialog', { name: 'This is OpenCode 1' })).toContainText('1.9.0 → 2.0.12+')
  // Somebody has put another one in its place, which is too old as well.
  version = '2.0.3'
  const dialog = page.getByRole('dialog', { name: 'This OpenCode is too old' })
  // The parts have to be compared as numbers: as text, `2.0.3` would come after `2.0.12` and pass
  // for new enough.
  await expect(dialog).toContainText('2.0.3 → 2.0.12+')
  await expect(dialog).toContainText('/opt/opencode/bin/opencode')
  await expect(dialog.getByRole('button', { name: 'Other ways to install it' }).first()).toBeVisible()
  await expect(dialog.getByRole('textbox', { name: 'Your own OpenCode' })).toBeVisible()
  // From now on the real server answers, and the dialog has to close without a reload.
  await page.unrouteAll()
  await expect(dialog).toBeHidden()
})

test('files that the server could not read are named until somebody has seen it', async ({ page }) => {
  const damagedFiles = [{ file: 'settings.json', keptAs: 'settings.damaged-1.json', restoredFrom: 'copy' }]
  await page.route('**/api/system/damaged-files', (route) => route.fulfill({ json: { damagedFiles } }))
  await page.clock.install()
  await page.goto('/')
  const notice = page.getByRole('region', { name: /Notices/ }).getByRole('listitem')
  // The flag `s` lets a dot match line breaks, too, so the three parts may stand on separate
  // lines, but only in this order.
  await expect(notice).toContainText(/settings.json was damaged.*last good copy.*settings.damaged-1.json/s)
  // `10:00` is ten minutes, long enough for a notice that goes away by itself to be gone.
  await page.clock.fastForward('10:00')
  await expect(notice).toBeVisible()
})

// ---- inside the desktop shell

test.describe('in the desktop shell', () => {
  test.beforeEach(({ page }) => useHost(page, 'desktop'))

  test('the window moves to another server and back', async ({ page, server }) => {
    // The page remains the one that the first server delivered, so its calls to the other one
    // cross origins, which that server has to allow.
    const other = await startServer({ MORVALEN_ALLOWED_ORIGINS: server.address })
    try {
      const path = await createRepository(join(other.home, 'lighthouse'))
      // The project is entered on the other server only. Its name in the window therefore tells
      // whose data is shown.
      await page.request.put(`${other.address}/api/config/settings`, { data: { projects: [{ id: projectIdForPath(path), path }] } })
      await page.goto('/')
      await expectReady(page)
      const shell = await hostOf(page)
      await shell.evaluate(({ switchServer }, apiBaseUrl) => switchServer({ apiBaseUrl, runtimeKey: 'host:other' }), other.address)
      const requests: string[] = []
      // Listens only after the switch, so that earlier calls to the first server don't count. From
      // here on there must be none.
      page.on('request', (request) => requests.push(request.url()))
      await expect(page).toHaveTitle(`${new URL(other.address).host} · Morvalen`)
      await expect(page.getByText('lighthouse', { exact: true }).first()).toBeVisible()
      await page.waitForLoadState('networkidle')
      expect(requests.filter((address) => address.startsWith(`${server.address}/api`))).toEqual([])

      await shell.evaluate(({ switchServer }, apiBaseUrl) => switchServer({ apiBaseUrl, runtimeKey: 'local' }), server.address)
      // The lookahead refuses a title that begins with `localhost`, such as `localhost:4100 ·
      // Morvalen`, and accepts a plain `Morvalen`.
      await expect(page).toHaveTitle(/^(?!localhost).*Morvalen$/)
      await expect(page.getByRole('button', { name: 'Search sessions' })).toBeVisible()
      await expect(page.getByText('lighthouse')).toHaveCount(0)
    } finally {
      // Runs even if an expectation fails, because otherwise the second server would outlive the
      // test.
      await other.stop()
    }
  })

  test('the window stays covered until the shell has found a server', async ({ page }) => {
    const cover = page.locator('[data-slot="startup-overlay"]')
    await page.goto('/?boot=later')
    // The app is ready underneath, so it is only the missing outcome that keeps the cover in
    // place.
    await expectReady(page)
    await expect(cover).toBeVisible()
    // Setting the value is all that happens here. No event is sent, so the page has to notice the
    // change by itself.
    await page.evaluate(() => Reflect.set(window, '__MORVALEN_DESKTOP_BOOT_OUTCOME__', { target: 'local', status: 'ok' }))
    await expect(cover).toHaveCount(0)

    // An outcome that makes no sense has to end in a message, not in a cover that stays for good.
    await page.goto('/?boot=local-nonsense')
    await expect(page.getByRole('status').filter({ hasText: 'Desktop startup failed' })).toBeVisible()
  })
})

test('the stand-in for the desktop shell comes only to tests that ask for it, and stays for the tab', async ({ page }) => {
  const open = async (address: string) => {
    await page.goto(address)
    await expectReady(page)
    return page.evaluate(() => Reflect.has(window, '__MORVALEN_DESKTOP__'))
  }
  // The address alone must change nothing: the flag that is set in the next line is missing here.
  expect(await open('/?host=desktop')).toBe(false)
  // Init scripts stay in force for all later loads of this page, so the flag need not be set
  // again.
  await page.addInitScript(() => Reflect.set(window, '__MORVALEN_STAND_INS__', true))
  expect(await open('/?host=desktop')).toBe(true)
  // The address no longer asks for the shell, so the tab must have remembered it. `host=none` then
  // takes it away again, although the flag is still set.
  expect(await open('/')).toBe(true)
  expect(await open('/?host=none')).toBe(false)
})

// ---- before anything has loaded

const dark = { variant: 'dark', background: 'rgb(23, 21, 21)' }
const light = { variant: 'light', background: 'rgb(255, 253, 244)' }
/**
 * The same colour as `#102030` in the last row of the themes: hexadecimal 10, 20 and 30 are 16, 32
 * and 48.
 */
const ownDark = { variant: 'dark', background: 'rgb(16, 32, 48)' }
/**
 * The rows fix which stored value wins. With nothing stored, the system decides. `themeMode` goes
 * before the others: `dark` holds against `useSystemTheme: 'true'`, and `system` against a chosen
 * light variant. Without it, the chosen variant counts, even where `useSystemTheme` is missing,
 * and a theme's id can stand in for the variant. The last row also replaces the usual dark
 * background with a stored one.
 */
const themes = [
  { system: 'dark', stored: {}, shown: dark },
  { system: 'light', stored: {}, shown: light },
  { system: 'light', stored: { themeMode: 'dark', useSystemTheme: 'true' }, shown: dark },
  { system: 'dark', stored: { useSystemTheme: 'false', selectedThemeVariant: 'light' }, shown: light },
  { system: 'light', stored: { useSystemTheme: 'false', selectedThemeId: 'plain-dark' }, shown: dark },
  { system: 'light', stored: { selectedThemeVariant: 'dark' }, shown: dark },
  { system: 'dark', stored: { themeMode: 'system', selectedThemeVariant: 'light', splashBgDark: '#102030' }, shown: ownDark },
] as const

test('the page has its colours before anything has loaded', async ({ page }) => {
  skipFirefox(page, 'a test can’t change the colours of the system there')
  // With every asset refused, the colours can come only from the HTML itself and from what is
  // stored in the browser.
  await page.route('**/assets/**', (route) => route.abort())
  // Storage belongs to an origin, so the page has to be open before anything can be written. The
  // reload in each step then starts with those values.
  await page.goto('/')
  for (const {
    system,
    stored,
    shown: { variant, background },
  } of themes) {
    await test.step(`${system} system, stored ${JSON.stringify(stored)}`, async () => {
      await page.emulateMedia({ colorScheme: system })
      await page.evaluate((values) => {
        localStorage.clear()
        // Assigning a property to `localStorage` stores an item. It keeps nothing but text, which
        // is why `true` and `false` are strings in the table.
        Object.assign(localStorage, values)
      }, stored)
      await page.reload()
      const root = page.locator('html')
      await expect(root).toHaveClass(variant)
      await expect(root).toHaveCSS('background-color', background)
      // `color-scheme` also decides how the browser draws its own parts, such as scroll bars and
      // form fields.
      await expect(root).toHaveCSS('color-scheme', variant)
    })
  }
})

test('the whole window follows the system from dark to light', async ({ page }) => {
  skipFirefox(page, 'a test can’t change the colours of the system there')
  const background = () => page.evaluate(() => getComputedStyle(document.body).backgroundColor)
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.goto('/')
  await expectReady(page)
  await expect.poll(background).toBe('rgb(23, 21, 21)')
  await page.emulateMedia({ colorScheme: 'light' })
  // There is no reload in between: the open window has to hear of the change itself, so the colour
  // is polled.
  await expect.poll(background).toBe('rgb(255, 253, 244)')
})

test('a theme that was chosen on another device shows here, too', async ({ page }) => {
  // Writes straight to the server, as another device would, so the open page has no part in the
  // choice.
  const choose = (data: object) => page.request.put('/api/config/settings', { data })
  await page.emulateMedia({ colorScheme: 'light' })
  await page.goto('/')
  await expectReady(page)
  await choose({ useSystemTheme: false, themeVariant: 'dark' })
  try {
    // This browser has already stored what it needs for the light theme on the first visit. The
    // server's newer choice has to win over that.
    await page.reload()
    await expect(page.locator('body')).toHaveCSS('background-color', dark.background)
  } finally {
    // The setting stays on the server after this page is gone. Without `finally`, a failed check
    // would leave the dark theme to the tests that follow.
    await choose({ useSystemTheme: true })
  }
})

test.describe('on a touch screen', () => {
  test.use({ hasTouch: true, isMobile: true, viewport: { width: 1200, height: 800 } })

  test('a window that has become as narrow as a phone loads again with the phone surface', async ({ page }) => {
    const surface = () => page.evaluate(() => Reflect.get(window, '__MORVALEN_SURFACE__') as unknown)
    await page.goto('/')
    await expectReady(page)
    expect(await surface()).toBe('desktop')
    // The wait begins before the size changes. Begun afterwards, it could miss a load that is
    // already over.
    const reloaded = page.waitForEvent('load')
    await page.setViewportSize({ width: 390, height: 800 })
    await reloaded
    await expectReady(page)
    expect(await surface()).toBe('mobile')
    // The window is still 390 wide here, so the surface named in the address goes before the
    // width.
    await page.goto('/?surface=desktop')
    await expectReady(page)
    expect(await surface()).toBe('desktop')
  })
})

test.describe('on a phone', () => {
  test.use({ hasTouch: true, isMobile: true, viewport: { width: 390, height: 800 } })

  test('a keyboard that lies over the page, as on an iPhone, covers neither the message nor its buttons', async ({ page }) => {
    needChromium(page, 'no other browser takes itself for a phone')
    await page.goto('/')
    await expectReady(page)
    const send = page.getByRole('button', { name: 'Send', exact: true })
    const panels = page.getByRole('navigation', { name: 'Panels' })
    await expect(panels.getByRole('button', { name: 'Git', exact: true })).toBeVisible()
    const openKeyboard = (height: number) =>
      page.evaluate((covered) => {
        // An iPhone's keyboard shrinks only the visual viewport and leaves `innerHeight` as it is.
        // The height is a getter of the prototype, so a property on the object itself hides it,
        // and `configurable` lets the next call define it again.
        Object.defineProperty(visualViewport, 'height', { configurable: true, value: innerHeight - covered })
        visualViewport!.dispatchEvent(new Event('resize'))
      }, height)
    const bottom = () => send.evaluate((button) => button.getBoundingClientRect().bottom)
    await openKeyboard(350)
    // Of 800 pixels the keyboard covers 350, so the lower edge of the button has to rise above
    // 450. With the keyboard closed it must go back below 700.
    await expect.poll(bottom).toBeLessThan(450)
    await expect(panels).toBeHidden()
    await openKeyboard(0)
    await expect.poll(bottom).toBeGreaterThan(700)
    await expect(panels).toBeVisible()
  })
})
