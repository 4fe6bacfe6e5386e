/*
 * Follows one link to a new session from its opening to its outcome while the projects become
 * known only later. The stub for `./opened-links` hands the test the opener that `followLinks`
 * passes in, and the stores are then filled by hand in the order of a real start.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { toast } from '../../ui/toast'
import { followLinks } from './links'

/**
 * The mock's factory runs before the imports, so the object it writes to must be hoisted as well.
 */
const opened = vi.hoisted(() => ({ link: (_url: string) => {} }))
vi.mock('./opened-links', () => ({
  followOpenedLinks(open: (url: string) => void) {
    opened.link = open
    return () => {}
  },
}))

let page: EventTarget
let stop: () => void

beforeEach(() => {
  page = new EventTarget()
  vi.stubGlobal('window', page)
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
  setRuntimeEndpoint({ apiBaseUrl: 'http://home.test', runtimeKey: 'host:home' })
  useProjectsStore.setState({ projects: [], hasServerSnapshot: false })
  stop = followLinks()
})
afterEach(() => {
  stop()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test.each([
  ['opens at once for whoever waits', '/shop', () => {}, true],
  ['is only offered to whoever writes by then', '/shop', () => page.dispatchEvent(new Event('input')), false],
  ['does not begin elsewhere when its folder is unknown', '/nowhere', () => {}, false],
])('a link to a new session, whose project is told late, %s', async (_name, folder, meanwhile, isOpened) => {
  const drafts: unknown[] = []
  page.addEventListener('morvalen:open-draft-session', (event) => drafts.push((event as CustomEvent<unknown>).detail))
  const tell = vi.spyOn(toast, 'info')
  opened.link(`morvalen://new?dir=${folder}`)
  // The window shows what it showed last.
  useDirectoryStore.setState({ currentDirectory: '/garden' })
  useSessionUiStore.setState({ currentSessionId: 'ses_1' })
  // One turn of the event loop lets the wait reach `noteAttention`, so input sent by `meanwhile`
  // counts as coming after it.
  await new Promise((resolve) => setTimeout(resolve))
  meanwhile()
  useProjectsStore.setState({ projects: [{ id: 'shop', path: '/shop' }], hasServerSnapshot: true })
  // The project alone settles `/shop`; `/nowhere` is ruled out only when each project's state is
  // `ready` or `error`.
  useSessionUiStore.setState({ worktreeDiscoveryByProject: new Map([['/shop', 'ready']]) })
  // Both refusals end in one toast and the success in one event, so the sum is 1 in each case.
  await vi.waitFor(() => expect(drafts.length + tell.mock.calls.length).toBe(1))
  expect(drafts).toEqual(isOpened ? [{ directory: folder, projectId: null }] : [])
})
