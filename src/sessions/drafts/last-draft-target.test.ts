/*
 * Checks that a tab reads the target from its own session storage first, and from the storage that
 * windows share only when it has none.
 */
import { expect, test } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'

test('a window that starts again knows its own last draft, and a new one that of the newest', async () => {
  const browser = createTestBrowser()
  const openWindow = (tab: Map<string, string>) => {
    browser.openWindow(tab)
    return import('./last-draft-target')
  }
  const [first, second] = [new Map<string, string>(), new Map<string, string>()]
  ;(await openWindow(first)).writeLastDraftTarget({ projectId: 'harbor', directory: '/harbor', target: 'project' })
  ;(await openWindow(second)).writeLastDraftTarget({ projectId: 'dock', directory: '/dock', target: 'project' })
  const projects = []
  // "dock" was written last, so the empty third tab gets it, while the first keeps "harbor".
  for (const tab of [first, second, new Map()]) projects.push((await openWindow(tab)).readLastDraftTarget()?.projectId)
  expect(projects).toEqual(['harbor', 'dock', 'dock'])
})
