import type { Page } from '@playwright/test'
import type { DesktopBridge } from '../src/runtime/desktop-bridge'
import { callsOf, hostOf, useHost, usePairedPhone } from './hosts'
import { startServer } from './server'
import { expect, test } from './shared-server'

// Tests trust the stand-ins: these look whether they behave as the programs that they stand for.

async function open(page: Page, address = '/'): Promise<void> {
  await page.goto(address)
  // A loaded page is not yet a running application, so this waits for the flag that the
  // application sets. Calls made earlier could miss what they are meant for.
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
}

/** What the desktop shell answers; a refusal is answered as a text. */
function invoke(page: Page, command: string, args: object = {}): Promise<unknown> {
  return page.evaluate(
    ([name, given]) => {
      const bridge = Reflect.get(window, '__MORVALEN_DESKTOP__') as DesktopBridge
      // The rejection is caught inside the page; otherwise `evaluate` would reject, and the test
      // would end instead of comparing the text.
      return bridge.invoke(name, given as Record<string, unknown>).catch((error: Error) => `refused: ${error.message}`)
    },
    [command, args] as const,
  )
}

test('the desktop shell knows other servers, and its window begins on the default one', async ({ page, server }) => {
  // The page comes from the first server, whose address the second one gets as an allowed origin.
  // `finally` stops the second one even if an expectation fails.
  const other = await startServer({ MORVALEN_ALLOWED_ORIGINS: server.address })
  try {
    await useHost(page, 'desktop')
    await open(page)
    const { serverId } = (await (await fetch(`${other.address}/health`)).json()) as { serverId: string }
    const probe = (url: string, more = {}) => invoke(page, 'desktop_host_probe', { url, ...more })
    // The same address gives `ok` or `wrong-service` depending only on the id that is expected;
    // the real id was read from `/health` just before.
    expect(await probe(other.address, { expectedServerId: serverId })).toMatchObject({ status: 'ok' })
    expect(await probe(other.address, { expectedServerId: 'another' })).toMatchObject({ status: 'wrong-service' })
    expect(await probe('http://localhost:1')).toMatchObject({ status: 'unreachable' })

    const hosts = [{ id: 'study', label: 'Study', url: other.address }]
    expect(await invoke(page, 'desktop_hosts_set', { hosts, defaultHostId: 'study' })).toBe(null)
    await invoke(page, 'desktop_restart_to_default_host')
    await page.waitForURL(/localhost/)
    await expect(page).toHaveTitle('Study · Morvalen')
    // The window now shows the other server, yet `localOrigin` still names the first one.
    expect(await invoke(page, 'desktop_hosts_get')).toMatchObject({ hosts, defaultHostId: 'study', localOrigin: server.address })
  } finally {
    await other.stop()
  }
})

test('the desktop shell refuses what it does not understand, and answers as a test has prepared', async ({ page }) => {
  await useHost(page, 'desktop')
  await open(page)
  for (const [command, args] of [
    ['desktop_make_coffee', {}],
    ['desktop_set_window_title', {}],
    ['desktop_set_window_title', { title: 'Morvalen', colour: 'red' }],
    ['desktop_hosts_set', { hosts: [{ id: 'local', label: 'Local', url: 'http://localhost' }], defaultHostId: null }],
    ['desktop_browser_capture', { webContentsId: 7 }],
  ] as const) {
    // The command is passed as the message of the expectation, so a failure tells which row of the
    // table it was.
    expect(await invoke(page, command, args), command).toMatch(/^refused/)
  }
  const host = await hostOf(page)
  await host.evaluate(({ answer }) => answer('desktop_get_lan_address', { address: '192.0.2.7' }))
  expect(await invoke(page, 'desktop_get_lan_address')).toEqual({ address: '192.0.2.7' })
  expect(await invoke(page, 'desktop_get_lan_address')).toEqual({ address: null })
  // Calls are recorded even when they are refused, as this one was in the loop above.
  expect(await callsOf(page, 'desktop_set_window_title')).toContainEqual({ title: 'Morvalen', colour: 'red' })
})

test('a page view of the desktop shell shows pages and tells of them', async ({ page }) => {
  await useHost(page, 'desktop')
  await open(page)
  const seen = await page.evaluate(async () => {
    type View = HTMLElement & {
      getWebContentsId(): number
      executeJavaScript(code: string): Promise<unknown>
      canGoBack(): boolean
      goBack(): void
    }
    const view = document.createElement('webview') as View
    view.style.cssText = 'position:fixed;inset:0;z-index:9999'
    // The listener is in place as soon as this returns, because a promise runs its function at
    // once. So call it before the page gets a chance to go on, as before `goBack` below.
    const settled = () => new Promise<void>((resolve) => view.addEventListener('did-stop-loading', () => resolve(), { once: true }))
    document.body.append(view)
    const titles: unknown[] = []
    view.addEventListener('page-title-updated', (event) => titles.push(Reflect.get(event, 'title')))
    for (const path of ['/favicon-32.png', '/favicon.svg']) {
      view.setAttribute('src', path)
      await settled()
    }
    const back = settled()
    view.goBack()
    await back
    const answer = await view.executeJavaScript('location.pathname')
    const bridge = Reflect.get(window, '__MORVALEN_DESKTOP__') as DesktopBridge
    const picture = await bridge.invoke('desktop_browser_capture', { webContentsId: view.getWebContentsId() })
    return { answer, canGoBack: view.canGoBack(), titles: titles.length, picture }
  })
  // Two addresses and one step back make three loads and so three titles. Back on the first
  // address there is nothing further to go back to.
  expect(seen).toMatchObject({ answer: '/favicon-32.png', canGoBack: false, titles: 3, picture: { mime: 'image/png', width: 1440 } })
})

test('the phone shell has its plugins, a keyboard and a safe place for secrets', async ({ page }) => {
  await usePairedPhone(page)
  await open(page)
  const seen = await page.evaluate(async () => {
    type Plugin = Record<string, (...options: unknown[]) => Promise<unknown>>
    const { Plugins } = Reflect.get(window, 'Capacitor') as { Plugins: Record<string, Plugin> }
    const call = (plugin: string, method: string, options?: object) =>
      Plugins[plugin]?.[method]?.(options).catch((error: Error) => `refused: ${error.message}`)
    const heights: unknown[] = []
    // The listener has to be there before the focus brings up the keyboard, or `heights` would
    // stay empty.
    await Plugins.Keyboard?.addListener?.('keyboardDidShow', (event: unknown) => heights.push(event))
    document.querySelector<HTMLElement>('[contenteditable=true], textarea')?.focus()
    await call('SecureStorage', 'set', { key: 'token', value: 'secret' })
    return {
      kept: await call('SecureStorage', 'get', { key: 'token' }),
      app: await call('App', 'getState'),
      unknown: await call('App', 'explode'),
      heights,
    }
  })
  expect(seen).toMatchObject({ kept: { value: 'secret' }, app: { isActive: true }, unknown: expect.stringMatching('not implemented') })
  expect(seen.heights).toHaveLength(1)
})
