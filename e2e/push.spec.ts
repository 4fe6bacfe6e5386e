/*
 * Follows one user who switches push notifications on, closes every window of the app, is told of
 * a finished answer, and switches them off again. The fixtures start a local push service and hand
 * its address to the workspace, so what the server sends ends up in service.deliveries. In the
 * page the methods of PushManager are replaced and their subscription lives in localStorage, while
 * the receiver supplies the keys and later reads the delivered body with them.
 */
import type { Page } from '@playwright/test'
import { createReceiver, openPushService } from '../server/notifications/test-push-service'
import { expect, openWindow, startWorkspace, test as base } from './workspace'

type PushService = Awaited<ReturnType<typeof openPushService>>

const test = base.extend<{ service: PushService }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
  service: async ({}, provide) => {
    const service = await openPushService()
    await provide(service)
    service.close()
  },
  workspace: async ({ service }, provide) => {
    // Asking for service as a fixture fixes the order: the push service is up before the server
    // learns its address, and closes after the server has stopped.
    const workspace = await startWorkspace({ MORVALEN_PUSH_SERVICE: service.address })
    await provide(workspace)
    await workspace.stop()
  },
})

/** A browser of a test reaches no push service. This one stands in for it, and keeps its subscription over a reload. */
async function connectPushService(page: Page, address: string, keys: object): Promise<void> {
  // Runs inside the page before its own scripts, and again on a reload. It can't see the variables
  // of the test, so address and keys go in as an argument.
  await page.addInitScript(
    ({ address, keys }) => {
      const storageKey = 'test.subscription'
      // JSON holds neither buffers nor functions, so the key is stored as plain numbers and the
      // subscription is built anew around them.
      const restore = (held: { endpoint: string; key: number[] }) => ({
        endpoint: held.endpoint,
        options: { applicationServerKey: Uint8Array.from(held.key).buffer },
        toJSON: () => ({ endpoint: held.endpoint, keys }),
        unsubscribe: async () => {
          localStorage.removeItem(storageKey)
          return true
        },
      })
      Object.assign(PushManager.prototype, {
        async getSubscription() {
          const held = localStorage.getItem(storageKey)
          return held && restore(JSON.parse(held))
        },
        async subscribe({ applicationServerKey }: { applicationServerKey: Uint8Array }) {
          const held = { endpoint: `${address}/${Math.random()}`, key: [...applicationServerKey] }
          localStorage.setItem(storageKey, JSON.stringify(held))
          return restore(held)
        },
      })
    },
    { address, keys },
  )
}

const pushSwitch = (page: Page) => page.getByRole('switch', { name: 'Also while Morvalen is closed' })

test('who switches it on is told of a finished answer with every window closed @whole-browser', async ({
  page,
  context,
  workspace,
  service,
}) => {
  const receiver = createReceiver()
  const { agent } = workspace
  await context.grantPermissions(['notifications'])
  await connectPushService(page, service.address, receiver.keys)
  await openWindow(page)
  await page.goto('/?settings=notifications')
  await page.getByRole('switch', { name: 'Notifications', exact: true }).click()
  const push = pushSwitch(page)
  await expect(push).not.toBeChecked()
  await push.click()
  await expect(push).toBeChecked()

  // On only means something while the server knows of it: a server that has lost its list is told again.
  const endpoint = await page.evaluate(() => JSON.parse(localStorage.getItem('test.subscription')!).endpoint as string)
  const body = JSON.stringify({ endpoint })
  await fetch(`${workspace.address}/api/push/subscriptions`, { method: 'DELETE', headers: { 'content-type': 'application/json' }, body })
  // The wait begins before the reload, or a quick response could pass unnoticed.
  const isLooking = page.waitForResponse(/push\/activity/)
  await page.reload()
  await expect(push).toBeChecked()
  await isLooking

  // This page stays blank until the delivery has arrived, so no window of the app is open when the
  // answer ends.
  const other = await context.newPage()
  await page.close({ runBeforeUnload: true })
  const sessionID = await agent.createSession({ title: 'Bread', model: 'instant' })
  await agent.show(sessionID, 'markdown')
  await expect.poll(() => service.deliveries.length).toBe(1)
  expect(receiver.read(service.deliveries[0]!.body)).toMatchObject({ title: 'Done: Bread', data: { sessionId: sessionID } })

  // An init script added to one page doesn't reach another, but localStorage is shared, so the new
  // page finds the former subscription.
  await connectPushService(other, service.address, receiver.keys)
  await other.goto('/?settings=notifications')
  await expect(pushSwitch(other)).toBeChecked()
  await other.getByRole('switch', { name: 'Notifications', exact: true }).click()
  await expect.poll(() => other.evaluate(() => localStorage.getItem('test.subscription'))).toBeNull()
})
