/*
 * Plays the phone and its session storage to `followOpenedLinks`, with fake timers so that the
 * window for repeated links can be crossed at will. Each `openPage` call stands for one load of
 * the page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { followOpenedLinks } from './opened-links'

const link = 'morvalen://session/ses_1'
const other = 'morvalen://session/ses_2'

let tellOfLink: (event: { url: string }) => void

beforeEach(() => {
  vi.useFakeTimers()
  // Shared by the page loads within one test, fresh for the next: that makes a second `openPage` a
  // reload.
  const stored = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  const App = {
    getLaunchUrl: async () => ({ url: link }),
    async addListener(_event: string, handler: typeof tellOfLink) {
      tellOfLink = handler
      return { remove: async () => {} }
    },
  }
  vi.stubGlobal('Capacitor', { Plugins: { App } })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

async function openPage(): Promise<string[]> {
  const opened: string[] = []
  followOpenedLinks((url) => opened.push(url))
  // Advancing by zero still lets the pending answer of `getLaunchUrl` arrive.
  await vi.advanceTimersByTimeAsync(0)
  return opened
}

test('the link that began the application is followed once, however often the phone names it', async () => {
  const opened = await openPage()
  tellOfLink({ url: link })
  expect(opened).toEqual([link])

  expect(await openPage()).toEqual([])
})

test('the same link is followed again when it is opened again', async () => {
  const opened = await openPage()
  // 60,000 ms is past the 3,000 ms limit, so the equal link passes.
  vi.advanceTimersByTime(60_000)
  tellOfLink({ url: link })
  tellOfLink({ url: other })
  expect(opened).toEqual([link, link, other])
})
