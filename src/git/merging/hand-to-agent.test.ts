/*
 * Checks that the hidden parts of a handoff stay with the session they were meant for. The steps
 * share the two global stores, so their order matters.
 */
import { expect, test } from 'vitest'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { handToCurrentSession } from './hand-to-agent'

const show = (currentSessionId: string | null) => useSessionUiStore.setState({ currentSessionId })
const hidden = () =>
  useComposerInputStore
    .getState()
    .getPendingSyntheticParts()
    ?.map(({ text }) => text) ?? null

test('what the agent is told unseen goes out with no other session, and only once', () => {
  show('one')
  handToCurrentSession({ text: 'Resolve this', hidden: ['details'] })
  expect(hidden()).toEqual(['details'])
  show('two')
  expect(hidden()).toBeNull()
  // No session at all counts as another one too.
  show(null)
  expect(hidden()).toBeNull()
  show('one')
  expect(hidden()).toEqual(['details'])
  // Takes the parts as sending would.
  useComposerInputStore.getState().consumePendingSyntheticParts()
  // Going away and back proves that nothing put aside for the first session returns.
  show('two')
  show('one')
  expect(hidden()).toBeNull()
})
