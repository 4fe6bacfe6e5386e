/*
 * Runs ForgottenSpaces against an in-memory map in place of a container engine, with a book that
 * knows two of the four containers and has a third among those left behind. Each call changes the
 * same map, so the steps build on one another: tidying up, listing, a refused removal, then one
 * that succeeds.
 */
import { expect, test } from 'vitest'
import type { Engine } from './engine/engine'
import { ForgottenSpaces } from './forgotten-spaces'
import type { Place } from './places/places'
import type { SpaceBook } from './space-book'

test('containers that a backup knows nothing of are stopped, and only deleted when the user says so', async () => {
  const containers = new Map(['s-known', 's-lost', 's-failed', 's-left'].map((id) => [`morvalen-${id}`, 'Up 2 hours']))
  const answers: Record<string, (name: string) => string> = {
    ps: () => [...containers].map(([name, status]) => `${name} ${status}`).join('\n'),
    stop: (name) => String(containers.set(name, 'Exited (0) 1 second ago')),
    rm: (name) => String(containers.delete(name)),
    container: () => JSON.stringify(['2026-01-02T03:04:05Z', { 'org.morvalen.name': 'Lighthouse' }]),
  }
  const run = async (args: string[]) => {
    const text = answers[args[0]!]!(args.at(-1)!)
    // Cuts each line at its first space, so “morvalen-s-lost Up 2 hours” becomes
    // “morvalen-s-lost”.
    return args.at(-1) === '{{.Names}}' ? text.replace(/ .*/g, '') : text
  }
  const engine = { run, try: run } as unknown as Engine
  const place = { findEngine: async () => engine } as unknown as Place
  const states: Record<string, string> = { 's-known': 'exited', 's-failed': 'failed' }
  const book = { find: (id: string) => states[id] && { state: states[id] }, leftBehind: ['s-left'], noteLeftBehind: async () => {} }
  const forgotten = new ForgottenSpaces('server', book as unknown as SpaceBook)

  await forgotten.tidyUp(engine)
  expect(Object.fromEntries(containers)).toEqual({
    'morvalen-s-known': 'Up 2 hours',
    'morvalen-s-lost': expect.stringContaining('Exited'),
    'morvalen-s-failed': expect.stringContaining('Exited'),
  })
  // The failed space was stopped as well, but the book still finds it, so it is not offered here
  // for deletion.
  expect(await forgotten.list(place)).toEqual([
    { id: 's-lost', container: 'morvalen-s-lost', name: 'Lighthouse', createdAt: '2026-01-02T03:04:05Z' },
  ])
  await expect(forgotten.remove(place, 's-known')).rejects.toThrow('no such isolated space')
  await forgotten.remove(place, 's-lost')
  expect([...containers.keys()]).toEqual(['morvalen-s-known', 'morvalen-s-failed'])
})
