/*
 * Tests that an answer about another operation is refused, and that windows sharing one storage
 * hold back a second clone on the same server.
 */
import { expect, test } from 'vitest'
import type { NetworkOperation } from '../../contract/git-network'
import { checkNetworkOperationAnswer } from '../network/check-answer'
import { createCloneNotes } from './clone-notes'

/**
 * It has ended with one step done, so an answer with "running" or with no steps would be a step
 * back.
 */
const operation: NetworkOperation = {
  operationId: 'one',
  runtimeIdentity: { id: 'server', platform: 'linux' },
  state: 'succeeded',
  transport: { mode: 'system' },
  target: { operation: 'clone', remote: { displayUrl: 'https://code.example/secret-plan' }, destination: { displayName: 'app' } },
  completedSteps: ['checked-out'],
}

test.each<Partial<NetworkOperation>>([
  { operationId: 'other' },
  { runtimeIdentity: { id: 'other', platform: 'linux' } },
  { state: 'running' },
  { completedSteps: [] },
  { target: { ...operation.target, destination: { displayName: 'other' } } },
])('an answer with %j is not of the same operation', (change) => {
  expect(() => checkNetworkOperationAnswer(operation, { ...operation, ...change })).toThrow('Malformed')
})

test('a clone that one window noted holds back the next one on that server, until its end was seen', () => {
  // Damaged text counts as no notes, so the first `add` must get through and replace it.
  let stored = '{ damaged'
  // Every call makes new notes over the same string, so one window learns of another's clone
  // through storage alone.
  const openWindow = () => createCloneNotes(() => ({ getItem: () => stored, setItem: (_key, value) => (stored = value) }))
  openWindow().add('host:desk', operation)
  expect(stored).not.toMatch(/desk|secret/)
  expect(() => openWindow().assertNone('host:desk')).toThrow('pending')
  expect(openWindow().find('local')).toBeUndefined()
  openWindow().remove('one')
  expect(openWindow().find('host:desk')).toBeUndefined()
})
