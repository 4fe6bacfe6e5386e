/*
 * Feeds the spaces store a series of lists and counts the error toasts that the subscription
 * raises, to show that only a change from a running setup to a failed one is told.
 */
import { expect, test, vi } from 'vitest'
import type { SpaceEntry, SpaceSetup } from '../../contract/spaces'
import { toast } from '../../ui/toast'
import { tellOfFailedSetup } from './failed-setup'
import { useSpacesStore } from './spaces-store'

test('a setup that fails is told of once, with what it has printed, unless the user has ended it', () => {
  const tell = vi.spyOn(toast, 'error')
  tellOfFailedSetup()
  const list = (state: SpaceSetup['state']) => {
    const space = { id: 's-1', name: 'Lighthouse', state: 'running', setup: { state, command: 'npm ci' } } as SpaceEntry
    useSpacesStore.setState({ journey: new Map([['s-1', space]]) })
  }
  // It has failed before this window was opened.
  list('failed')
  list('running')
  expect(tell).not.toHaveBeenCalled()
  list('failed')
  // Here the former state is already `failed`, so this list adds no second toast.
  list('failed')
  expect(tell).toHaveBeenCalledExactlyOnceWith(
    'Setup of “Lighthouse”',
    expect.objectContaining({ description: 'Setup failed: npm ci', action: expect.objectContaining({ label: 'Details' }) }),
  )

  list('running')
  // An action whose failure is null is still under way, so the failure that follows counts as the
  // user's own doing.
  useSpacesStore.setState({ actions: new Map([['s-1', { action: 'remove', failure: null }]]) })
  list('failed')
  expect(tell).toHaveBeenCalledOnce()
})
