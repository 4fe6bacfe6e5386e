/*
 * Checks which surface a page chooses and when a resize loads it again. The choice is read from
 * globals, so each case stubs the address, the sizes, the signs of touch and the marks of a host.
 * The reload tests settle the surface first, because a resize is compared with the stored one, and
 * pass the delay with fake timers.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { reloadOnSurfaceChange, resolveAndStoreSurface, resolveSurface, settingsClientKind } from './surface'

type Page = {
  width?: number
  screenWidth?: number
  screenHeight?: number
  touch?: boolean
  touchOnly?: boolean
  address?: string
  host?: Record<string, unknown>
}

const phone = { Capacitor: { isNativePlatform: () => true } }
const desktopShell = { __MORVALEN_DESKTOP__: {} }
const editor = { __VSCODE_CONFIG__: {} }

function openPage({
  width = 1200,
  screenWidth = 1200,
  screenHeight = 768,
  touch = false,
  touchOnly = false,
  address = '',
  host = {},
}: Page) {
  // One object serves as the global and as the window's own: the address is read from the former,
  // `reload` is called on the latter.
  const location = { search: address, reload: vi.fn() }
  const window = Object.assign(new EventTarget(), { innerWidth: width, location })
  const globals = {
    window,
    location,
    screen: { width: screenWidth, height: screenHeight },
    navigator: { maxTouchPoints: touch ? 5 : 0 },
    // Gives every query the same answer, so `touchOnly` means a coarse pointer and no hover at
    // once.
    matchMedia: () => ({ matches: touchOnly }),
    ...host,
  }
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value)
  return window
}

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  // Stored by `resolveAndStoreSurface` and not as a stub; left behind, it would settle the surface
  // for the next test.
  Reflect.deleteProperty(globalThis, '__MORVALEN_SURFACE__')
})

// Both limits count as inside: a window of 900 on a screen of 768 gives 768, which is still a
// phone. With touch only, a height of 390 is enough at a width of 844, while the sideways tablet,
// 1024 by 768, passes neither 500 by height nor 768 by width.
test.each<[string, Page, string, string]>([
  ['a wide browser window', {}, 'desktop', 'web'],
  ['a narrow window with a mouse', { width: 500 }, 'desktop', 'web'],
  ['a phone', { width: 400, screenWidth: 400, touch: true }, 'mobile', 'mobile'],
  ['a phone in landscape whose screen is narrow', { width: 900, screenWidth: 768, touch: true }, 'mobile', 'mobile'],
  [
    'a phone whose screen turns with it',
    { width: 844, screenWidth: 844, screenHeight: 390, touch: true, touchOnly: true },
    'mobile',
    'mobile',
  ],
  ['a tablet held sideways', { width: 1024, screenWidth: 1024, touch: true, touchOnly: true }, 'desktop', 'web'],
  ['a laptop with a low touch screen', { width: 1366, screenWidth: 1366, touch: true }, 'desktop', 'web'],
  ['a phone that asks for the full surface', { width: 400, touch: true, address: '?surface=desktop' }, 'desktop', 'web'],
  ['an address that names no surface', { address: '?surface=tv' }, 'desktop', 'web'],
  ['the phone shell on a tablet', { touch: true, host: phone }, 'mobile', 'mobile'],
  ['a narrow desktop shell with a touch screen', { width: 500, touch: true, host: desktopShell }, 'desktop', 'desktop'],
  ['a narrow editor panel', { width: 300, touch: true, host: editor }, 'desktop', 'vscode'],
  ['a surface that the host settled', { host: { __MORVALEN_SURFACE__: 'mobile' }, address: '?surface=desktop' }, 'mobile', 'mobile'],
])('%s', (_name, page, surface, clientKind) => {
  openPage(page)
  expect(resolveSurface()).toBe(surface)
  expect(settingsClientKind()).toBe(clientKind)
})

test('a touch laptop loads the page again shortly after its window became narrow, unless told what to show', async () => {
  vi.useFakeTimers()
  for (const [address, reloads] of [
    ['', 1],
    ['?surface=desktop', 0],
  ] as const) {
    const window = openPage({ touch: true, address })
    resolveAndStoreSurface()
    const stop = reloadOnSurfaceChange(async () => {})
    window.innerWidth = 700
    // The second resize comes after 500 ms and starts the 800 ms over, so 799 ms later nothing may
    // have happened.
    for (const pause of [500, 799]) {
      window.dispatchEvent(new Event('resize'))
      vi.advanceTimersByTime(pause)
    }
    expect(window.location.reload).not.toHaveBeenCalled()
    // The last millisecond. The asynchronous form also lets the awaited `untilReady` settle before
    // the reloads are counted.
    await vi.advanceTimersByTimeAsync(1)
    expect(window.location.reload).toHaveBeenCalledTimes(reloads)
    stop()
  }
})

test('nothing half typed goes with the page, and a device that is turned back keeps it', async () => {
  vi.useFakeTimers()
  for (const [width, reloads] of [
    [700, 1],
    [1200, 0],
  ] as const) {
    const window = openPage({ touch: true })
    resolveAndStoreSurface()
    // Becomes the real `resolve` only when the comparison calls `untilReady`, so `finish` has an
    // effect only after the delay has passed.
    let finish = () => {}
    const stop = reloadOnSurfaceChange(() => new Promise((resolve) => (finish = resolve)))
    window.innerWidth = 700
    window.dispatchEvent(new Event('resize'))
    await vi.advanceTimersByTimeAsync(5_000)
    expect(window.location.reload).not.toHaveBeenCalled()
    // No resize event follows: after the wait the width is read again. At 700 the other surface is
    // still needed, at 1200 it no longer is.
    window.innerWidth = width
    finish()
    await vi.advanceTimersByTimeAsync(0)
    expect(window.location.reload).toHaveBeenCalledTimes(reloads)
    // Whoever is asked and stays goes on with what is shown.
    expect(resolveSurface()).toBe('desktop')
    stop()
  }
})
