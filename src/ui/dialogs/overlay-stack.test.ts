/*
 * Runs `closeOverlays` over stacks of fake layers and checks its answer and how many layers stay.
 * A typed layer leaves only once `question` is answered with true, so those cases answer while the
 * closing still waits. Stack and questions are module state, so each case has to empty them for
 * the next.
 */
import { expect, test, vi } from 'vitest'
import { closeOverlays, consumeOverlayBack, countOverlays, enterOverlayStack } from './overlay-stack'
import { createQuestion } from './question'

// The loop still yields at each pause, but without the real wait: a saving layer uses up its 200
// ms in ten quick turns of 20.
vi.mock('../../lib/pause', () => ({ pause: () => new Promise((resolve) => setTimeout(resolve)) }))

const question = createQuestion<string, boolean>(false)

/** Closes by itself, asks before it does, or is saving and doesn't. */
function open(kind: 'plain' | 'typed' | 'saving' | 'bar'): void {
  const leave = enterOverlayStack(() => {
    if (kind === 'typed') void question.ask('Lose it?').then((isMeant) => isMeant && leave())
    else if (kind !== 'saving') leave()
  }, kind !== 'bar')
  if (kind === 'saving') saved.push(leave)
}

const saved: (() => void)[] = []

test.each([
  { name: 'all that lies open closes', layers: ['plain', 'plain'] as const, decision: null, isClear: true, left: 0 },
  {
    name: 'what is half typed goes when its user says so',
    layers: ['plain', 'typed', 'plain'] as const,
    decision: true,
    isClear: true,
    left: 0,
  },
  {
    name: 'what is half typed stays, and what lies below it',
    layers: ['plain', 'typed', 'plain'] as const,
    decision: false,
    isClear: false,
    left: 2,
  },
  { name: 'a bar beside which the page is used stays', layers: ['bar', 'plain'] as const, decision: null, isClear: true, left: 1 },
  { name: 'what is saving keeps nobody', layers: ['plain', 'saving'] as const, decision: null, isClear: true, left: 1 },
])('$name', async ({ layers, decision, isClear, left }) => {
  for (const kind of layers) open(kind)
  const closing = closeOverlays()
  if (decision !== null) {
    await new Promise((resolve) => setTimeout(resolve))
    // The upper plain layer has gone and the typed one is asking: 3 - 1 = 2.
    expect(countOverlays()).toBe(2)
    question.answer(decision)
  }
  expect(await closing).toBe(isClear)
  expect(countOverlays()).toBe(left)

  // Saving layers go first: their `close` does nothing, so the loop below would never end.
  for (const leave of saved.splice(0)) leave()
  while (consumeOverlayBack()) {
    question.answer(true)
    await Promise.resolve()
  }
})
