/*
 * Takes one paired phone page through a lost connection, a return to it and an hour of sleep, and
 * checks after each that a new prompt still reaches the page. `pairPhone` redeems a pairing over
 * HTTP and puts two breakable ways before the server, one direct and one for the relay. The test
 * saves that server in the page's storage before the first load, then breaks the ways in turn.
 */
import type { Page } from '@playwright/test'
import { type ConnectionCandidate, pairingCreated, pairingRedeemed } from '../src/contract/devices'
import { chatOf, readPrompts, shownSession } from './composer'
import { useHost } from './hosts'
import { expect, startWorkspace, test, type Workspace } from './workspace'
import { openWay } from './way'

// A phone in a pocket: out of the house, home again, and asleep in between.

test.use({ viewport: { width: 390, height: 800 }, hasTouch: true, isMobile: true })

/** The server as the phone keeps it, reached by ways that can break. */
async function pairPhone({ address }: Workspace) {
  const post = async (path: string, body: object) =>
    (await fetch(`${address}/api/client-auth/pairing/${path}`, { method: 'POST', body: JSON.stringify(body) })).json()
  const { pairing } = pairingCreated.parse(await post('sessions', {}))
  const names = { clientLabel: 'Phone', clientKind: 'mobile', deviceName: 'Phone', devicePlatform: 'android' }
  const { clientToken } = pairingRedeemed.parse(await post('redeem', { pairingId: pairing.id, secret: pairing.secret, ...names }))
  const isRelay = (candidate: ConnectionCandidate) => candidate.type === 'relay'
  // A server that offers no relay candidate fails here with a TypeError, so the one passed in has
  // to run with its relay service on.
  const { relayUrl, serverId, hostEncPubJwk } = pairing.candidates.find(isRelay)!
  const port = Number(new URL(address).port)
  const [direct, relayed] = [await openWay(port), await openWay(port)]
  // Just the port changes: with the server on 4100 and the way on 5200, `:4100` in the relay's URL
  // becomes `:5200`.
  const relay = { relayUrl: relayUrl.replace(`:${port}`, `:${new URL(relayed.address).port}`), serverId, hostEncPubJwk }
  return { direct, relayed, clientToken, server: { id: 'home', label: 'Home', url: direct.address, apiUrl: direct.address, relay } }
}

const tellPhone = (page: Page, event: string, payload?: unknown) =>
  page.evaluate(
    ([name, detail]) => {
      const host = Reflect.get(window, '__morvalenHost') as { send(event: unknown, payload: unknown): void }
      host.send(name, detail)
    },
    [event, payload],
  )

test('a phone goes on with its server out of the house, at home again and after an hour in the pocket, and nothing is lost', async ({
  page,
  workspace,
  expectedErrors,
}) => {
  test.slow()
  // A request may be under way when the line breaks.
  expectedErrors.push(/WebSocket|ERR_|transport failure/)
  // The page itself comes from `workspace`, so this second server has to allow that origin.
  const home = await startWorkspace({ MORVALEN_RELAY_SERVICE: 'on', MORVALEN_ALLOWED_ORIGINS: workspace.address })
  const { direct, relayed, clientToken, server } = await pairPhone(home)
  try {
    const { agent } = home
    const session = await agent.createSession({ title: 'At home' })
    for (const script of ['images', 'reads', 'images']) {
      await agent.show(session, script)
      await agent.idle(session)
    }
    const [first] = await readPrompts(agent, session)
    await useHost(page, 'phone', { 'secure.token.home': clientToken, launchUrl: `morvalen://session/${session}?message=${first!.id}` })
    // Runs again at every load, so a list that is already there is kept. A frame with the origin
    // `null` is left alone, since touching its storage throws.
    await page.addInitScript((saved) => {
      if (origin === 'null' || localStorage.getItem('morvalen.servers')) return
      localStorage.setItem('morvalen.servers', JSON.stringify([saved]))
      localStorage.setItem('morvalen.servers.last', saved.id)
    }, server)
    // Has to come before the page loads, or its timers would run on the real clock and miss the
    // jump of an hour.
    await page.clock.install()

    // It begins with a link to a message.
    await page.goto('/')
    await expect.poll(() => shownSession(page)).toBe(session)
    await expect(chatOf(page).prompts.first()).toBeInViewport()
    await page.getByRole('button', { name: 'Go to the latest message' }).tap()

    const way = () => page.evaluate(() => String(Reflect.get(window, '__MORVALEN_API_BASE_URL__')))
    // The prompt goes in past the phone, so its text on the page shows that the phone hears the
    // server.
    const expectAnswerTo = async (text: string) => {
      await agent.prompt(session, text)
      await expect(page.getByText(text, { exact: true }).first()).toBeAttached({ timeout: 30_000 })
    }
    await agent.show(session, 'stream seconds=5 rate=40')
    // Nobody tells the phone: the answer under way just falls silent.
    const comeHome = direct.leave()
    await expectAnswerTo('Out of the house')
    expect(await way()).toBe(workspace.address)

    comeHome()
    // Stalled before the page hears `online`, so that the way used so far can't carry the next
    // prompt.
    relayed.stall()
    await page.evaluate(() => window.dispatchEvent(new Event('online')))
    await expectAnswerTo('At home again')
    await expect.poll(way).toBe(direct.address)

    await tellPhone(page, 'appStateChange', { isActive: false })
    // What brings the way back isn't kept this time: the direct one stays broken to the end.
    direct.leave()
    await page.clock.fastForward('01:00:00')
    await tellPhone(page, 'appStateChange', { isActive: true })
    await expectAnswerTo('An hour later')

    // Of four rounds of a text and a bit no piece is missing or there twice.
    await agent.idle(session)
    // Three would mean a lost piece, five a repeated one.
    await expect(page.getByText('Some salt keeps it from being dull. The oven does the rest.')).toHaveCount(4)
    await expect(page.getByText('Flour and water make dough, and', { exact: true })).toBeAttached()
  } finally {
    // The page would go on looking for its server.
    await page.close()
    await Promise.all([direct.cut(), relayed.cut()])
    await home.stop()
  }
})
