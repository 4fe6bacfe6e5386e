import { type BrowserContext, test as base } from '@playwright/test'
import { join } from 'node:path'
import { buildOnce } from './gallery-build'
import { startServer, type ServerProgram, type TestServer } from './server'
import { createServerHost } from './server-host'

type KeptByWorkers = {
  server: TestServer
  /** For the servers of single tests. */
  serverHost: ServerProgram
  /** The built widget gallery. */
  galleryFolder: string
}

/**
 * Playwright's own `test` with all that a worker keeps from one test to the next. Each begins with the first test that asks for it.
 * They stand together because tests that know different ones never share a worker, nor its browser.
 */
export const test = base.extend<object, KeptByWorkers>({
  context: async ({ context }, provide, testInfo) => {
    await context.addInitScript(forgetFormerTest, `${testInfo.testId} ${testInfo.retry}`)
    askAsWindow(context)
    await provide(context)
    // A window saves its last changes when it closes. Left open, it would do so at the next test's server, which has the same address, or
    // load that one's page in the midst of its test. After a failure there is none, and the report shows the page.
    if (testInfo.errors.length > 0) return
    await Promise.all(context.pages().map((page) => page.goto('about:blank', { timeout: 10_000 }).catch(() => null)))
  },
  server: [
    // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
    async ({}, provide) => {
      const server = await startServer()
      await provide(server)
      await server.stop()
    },
    { scope: 'worker' },
  ],
  serverHost: [
    // oxlint-disable-next-line no-empty-pattern -- as above
    async ({}, provide) => {
      const host = createServerHost()
      await provide(host)
      await host.end()
    },
    { scope: 'worker' },
  ],
  galleryFolder: [
    // oxlint-disable-next-line no-empty-pattern -- as above
    async ({}, provide, { project }) => provide(process.env.BUILT_GALLERY ?? (await buildOnce(join(project.outputDir, 'gallery')))),
    { scope: 'worker', timeout: 120_000 },
  ],
})

/** What a test asks of a server by `page.request` shows the authority of the page, like its own calls. */
export function askAsWindow(context: BrowserContext): void {
  const { request } = context
  const send = request.fetch.bind(request)
  request.fetch = async (target, options) => {
    const [page] = context.pages()
    const key = await page?.evaluate(() => localStorage.getItem('mv.access.window-key')).catch(() => null)
    return send(target, { ...options, headers: { 'x-morvalen-window': key || '1', ...options?.headers } })
  }
}

/** The window outlives a test, and with it what its tab keeps for an address. */
function forgetFormerTest(test: string): void {
  // An empty page has no storage.
  if (origin === 'null' || sessionStorage.getItem('test') === test) return
  sessionStorage.clear()
  sessionStorage.setItem('test', test)
}
