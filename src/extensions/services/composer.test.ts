/*
 * Checks which model and agent `sendPrompt` chooses, by reading the messages from the outbox while
 * `deliver` is replaced by a function that does nothing. The stores are kept between the steps, so
 * each step builds on the ones before.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { useOutbox } from '../../chat/outbox/outbox'
import { useConfigStore } from '../../config/config-store'
import { useSelectionStore } from '../../config/choices/selection-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { enterSendCheck } from '../../shell/chat/send-checks'
import { sendPrompt } from './composer'

vi.mock('../../chat/outbox/post-message', () => ({ deliver: async () => {} }))

const prompt = { text: 'Trim the lamp', send: true } as const

test('a prompt from the background goes with the choice of its own session, and nowhere when nobody takes it there', async () => {
  useConfigStore.setState({ currentProviderId: 'house', currentModelId: 'large', currentAgentName: 'build' })
  useSessionUiStore.setState({ currentSessionId: 'shown' })
  const selections = useSelectionStore.getState()
  selections.saveSessionModelSelection('lamp', 'mill', 'small')
  selections.saveSessionAgentSelection('lamp', 'careful')
  const leave = enterSendCheck((directory) => directory === '/spaces/s-1')
  onTestFinished(leave)
  // The check entered above refuses this directory, so the answer comes before anything is put
  // into the outbox.
  expect(await sendPrompt(prompt, 'lamp', '/spaces/s-1')).toEqual({ sent: 'failed' })
  expect(useOutbox.getState().messages).toEqual([])

  // The results needn't be awaited: `sendPrompt` reaches the outbox before its first await, so
  // both messages are there on the next line. `lamp` has a saved choice, while `shown` takes that
  // of the window.
  for (const session of ['lamp', 'shown']) void sendPrompt(prompt, session, '/harbor')
  expect(useOutbox.getState().messages.map(({ choice }) => choice)).toMatchObject([
    { providerID: 'mill', modelID: 'small', agent: 'careful' },
    { providerID: 'house', modelID: 'large', agent: 'build' },
  ])

  // A window that has just opened has chosen nothing yet.
  useConfigStore.setState({ currentProviderId: '', currentModelId: '' })
  useSessionUiStore.setState({ currentSessionId: 'lamp' })
  void sendPrompt(prompt, 'lamp', '/harbor')
  expect(useOutbox.getState().messages.at(-1)?.choice).toMatchObject({ providerID: 'mill', modelID: 'small' })
})
