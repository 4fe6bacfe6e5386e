/*
 * Copies an agent whose stored config names no mode, against a fake server, and reads the draft
 * back from the agents store: the missing mode must arrive there as "all", beside the stored
 * description.
 */
import { expect, test } from 'vitest'
import { useAgentsStore } from '../../../config/catalogues/agents-store'
import { testAgent } from '../../../config/test-catalogue'
import { createFakeServer } from '../../../runtime/opencode/test-server'
import { copyAgent } from './agent-actions'

test('the copy of an agent for the chat and for other agents is for both, too, though neither is written down', async () => {
  createFakeServer({ 'GET /api/config/agents/critic/config': { scope: 'user', config: { description: 'Finds faults' } } })
  await copyAgent(testAgent('critic'), null)
  expect(useAgentsStore.getState().agentDraft).toMatchObject({ name: 'critic-copy', description: 'Finds faults', mode: 'all' })
})
