/*
 * Checks how visited pages are kept, suggested and joined between windows. The tests go through
 * `openWindow`, whose `visit` and `read` wrap the store of one window, and the clock is fake, so
 * that the times of the visits are fixed. `browser.values` is cleared after each test, because the
 * history is persisted.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createTestBrowser } from '../../../shell/test-browser'

const browser = createTestBrowser()
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  browser.values.clear()
})

async function openWindow() {
  browser.openWindow()
  const history = await import('./browser-history')
  const read = (directory = '/work') => history.pagesOf(history.useBrowserHistory.getState(), directory)
  const visit = (address: string, title?: string, directory = '/work') => {
    // Gives each visit a time of its own: pages and projects are sorted by `lastVisitedAt`.
    vi.advanceTimersByTime(1)
    history.recordVisit(directory, address, title)
  }
  return { ...history, read, visit }
}

it('keeps each page once, newest first, with the title it had', async () => {
  const { read, visit } = await openWindow()
  visit('localhost:5173', 'Bakery')
  visit('example.com')
  visit('http://localhost:5173/')
  // The last one has 3,017 letters, above the limit of 2,048.
  for (const refused of ['about:blank', 'file:///etc/passwd', 'javascript:alert(1)', `http://localhost/${'a'.repeat(3000)}`]) visit(refused)
  expect(read()).toMatchObject([{ url: 'http://localhost:5173/', title: 'Bakery' }, { url: 'https://example.com/' }])
  for (let page = 0; page < 60; page++) visit(`localhost/${page}`)
  expect(read()).toHaveLength(50)
  // Twenty projects with newer visits fill the limit, so '/work' falls out with all its pages.
  for (let project = 0; project < 20; project++) visit('localhost', '', `/other/${project}`)
  expect(read()).toEqual([])
})

it('suggests what fits, and not the page that is typed out already', async () => {
  const { read, visit, suggestPages } = await openWindow()
  visit('http://localhost:5173/orders', 'All orders')
  visit('http://localhost:5173/')
  const suggest = (typed: string) => suggestPages(read(), typed).map(({ url }) => new URL(url).pathname)
  expect(suggest('')).toEqual(['/', '/orders'])
  expect(suggest('ORDERS')).toEqual(['/orders'])
  expect(suggest('http://localhost:5173/')).toEqual(['/orders'])
  // Schemes are dropped before comparing, so typing https still finds the pages under http.
  expect(suggest('https://localhost')).toEqual(['/', '/orders'])
})

it('joins what two windows visit, and does not bring back what one has forgotten', async () => {
  const first = await openWindow()
  first.visit('http://localhost:1/')
  vi.advanceTimersByTime(1000)
  const second = await openWindow()
  second.visit('http://localhost:3/')
  vi.advanceTimersByTime(1000)
  first.visit('http://localhost:4/')
  vi.advanceTimersByTime(1000)
  second.forgetVisit('/work', 'http://localhost:1/')
  vi.advanceTimersByTime(1000)
  first.visit('http://localhost:2/', '', '/other')
  vi.advanceTimersByTime(1000)
  // Port 2 belongs to '/other'. Port 1 stays away although the first window, which had it in its
  // state, wrote last.
  expect((await openWindow()).read().map(({ url }) => new URL(url).port)).toEqual(['4', '3'])
})
