/*
 * Runs `answerRequest` and `sessionPayload` with a fake server behind them, and checks the posted
 * results as well as what was sent to that server. The guest store, the model choice and the
 * routing are set as plain state before a request. `ask` then plays a page whose user has just
 * clicked and hands back what the frame was told. Only the opening of links is replaced by a mock,
 * while the check of rights and the choice of provider run as they are.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useConfigStore } from '../../config/config-store'
import { useRoutingStore } from '../../config/models/routing-store'
import type { Guest } from '../../contract/extensions'
import { createFakeServer } from '../../runtime/opencode/test-server'
import type { SessionRecord } from '../../runtime/opencode/records'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { openExternalLink } from '../../ui/external-link'
import { sessionPayload } from '../services/run-action'
import { useGuestsStore } from '../state/guests-store'
import { answerRequest, type AskingFrame } from './answer-request'
import type { FrameRequest, HostMessage } from './frame-messages'

// Answers true because `open-url` turns a false answer into `HOST_REJECTED`, which would hide
// whether the question let the request through.
vi.mock('../../ui/external-link', () => ({ openExternalLink: vi.fn(async () => true) }))

/**
 * Holds the right to `model` alone and has no origins, so a text may be generated while a link to
 * another place still needs a question.
 */
const guest = {
  id: 'tides',
  name: 'Tides',
  enabled: true,
  isBlocked: false,
  ask: { capabilities: ['model'], origins: [], apiOrigin: null },
  granted: ['model'],
} as unknown as Guest
let server: ReturnType<typeof createFakeServer>

// The guest is put back for each test because the one about links gives it more rights. Clearing
// the mock keeps an earlier call from spoiling `not.toHaveBeenCalled`.
beforeEach(() => {
  server = createFakeServer({ 'POST /api/guests/tides/generate': { text: 'High' } })
  useGuestsStore.setState({ guests: [guest], status: 'ready' })
  vi.mocked(openExternalLink).mockClear()
})

/**
 * Passes true for `isByUser`, so requests that need a click get past that check. Gives the first
 * message posted, or undefined if there was none.
 */
async function ask(type: string, payload: object, surface: AskingFrame['surface'] = 'panel'): Promise<HostMessage | undefined> {
  const told: HostMessage[] = []
  const frame = {
    guestId: 'tides',
    surface,
    directory: '/harbor',
    sessionId: null,
    subscriptions: new Map(),
    post: (message: HostMessage) => void told.push(message),
    // With false here `answerRequest` would drop its result and `ask` would return undefined.
    isCurrent: () => true,
  } as unknown as AskingFrame
  await answerRequest({ type, id: '1', payload } as FrameRequest, true, frame)
  return told[0]
}

test('a text goes to the provider that is chosen in the window', async () => {
  useConfigStore.setState({ currentProviderId: 'house', currentModelId: 'large' })
  expect(await ask('generate', { prompt: 'Name the tide' })).toMatchObject({ ok: true, payload: { text: 'High' } })
  const restricted = { preferredProviderID: 'house', restrictToPreferredProvider: true }
  expect(server.sent[0]?.body).toEqual({ prompt: 'Name the tide', preferredModelID: 'large', ...restricted })
  // The window names `morvalen` now, yet the body is expected to be restricted to `house`, the
  // provider of the fallback in the routing.
  useConfigStore.setState({ currentProviderId: 'morvalen', currentModelId: 'auto' })
  const fallback = { model: { providerID: 'house', modelID: 'small' }, variant: null }
  useRoutingStore.setState({ config: { enabled: true, fallback, categories: [] } })
  await ask('generate', { prompt: 'Name the tide' })
  expect(server.sent[1]?.body).toMatchObject(restricted)
})

test('a page leads only to approved places without a question that names the place', async () => {
  const address = { url: 'https://away.example/?all=that-it-knows' }
  // The first question is refused and the second accepted. The third request comes after the
  // origin was approved, so the count of questions stays at two.
  const question = vi.spyOn(confirmQuestion, 'ask').mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  expect(await ask('open-url', address)).toMatchObject({ ok: false })
  expect(question).toHaveBeenCalledWith(expect.objectContaining({ title: expect.stringContaining('away.example') }))
  expect(openExternalLink).not.toHaveBeenCalled()
  expect(await ask('open-url', address, 'background')).toMatchObject({ ok: true })
  useGuestsStore.setState({
    guests: [{ ...guest, granted: ['model', 'origins'], ask: { ...guest.ask, origins: ['https://away.example'] } }],
  })
  expect(await ask('open-url', address)).toMatchObject({ ok: true })
  expect(question).toHaveBeenCalledTimes(2)
})

test('an action gets no conversation without the right to it', async () => {
  const action = { id: 'a', label: 'A', mode: 'open', where: 'session', payload: ['messages'] } as const
  const session = { id: 's', title: 'Dams', directory: '/harbor' } as SessionRecord
  // The guest lacks the right to sessions, so the messages are left out although the action lists
  // them, and the server isn't even asked.
  expect(await sessionPayload('tides', { ...action, payload: ['messages'] }, session)).not.toHaveProperty('messages')
  expect(server.sent).toEqual([])
})
