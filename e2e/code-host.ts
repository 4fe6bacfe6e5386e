import { startHostService } from '../server/source-control/test-host-service'
import { expect, startWorkspace, test as base, type Workspace } from './workspace'

/** The answer to whoever asks for a picture elsewhere. */
export const picture = {
  contentType: 'image/svg+xml',
  body: '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><rect width="40" height="40"/></svg>',
}

/** With a server for which GitHub and GitLab are the test's own `host`. Repositories to fetch from lie in its output folder "served". */
export const test = base.extend<{ host: Awaited<ReturnType<typeof startHostService>> }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  host: async ({}, provide, info) => {
    const host = await startHostService(info.outputPath('served'))
    await provide(host)
    await host.close()
  },
  workspace: async ({ host }, provide) => {
    const workspace = await startWorkspace({ MORVALEN_HOST_SERVICE: host.address, MORVALEN_GITHUB_CLIENT_ID: 'registered' })
    await provide(workspace)
    await workspace.stop()
  },
  context: async ({ context }, provide) => {
    await context.route('https://avatars.example/**', (route) => route.fulfill(picture))
    await provide(context)
  },
})

/** Signs ada or another user in: at GitHub, or at the GitLab of this address. */
export async function connectAccount({ address }: Workspace, gitlab?: string, user = 'ada'): Promise<void> {
  const place = gitlab ? { provider: 'gitlab', instance: gitlab } : { provider: 'github', instance: 'github.com' }
  const headers = { 'content-type': 'application/json', origin: address }
  const request = { method: 'POST', headers, body: JSON.stringify({ ...place, token: `token-${user}` }) }
  expect((await fetch(`${address}/api/source-control/auth/token`, request)).status).toBe(200)
}
