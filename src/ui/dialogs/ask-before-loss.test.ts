import { expect, test, vi } from 'vitest'
import { ServerCallError } from '../../runtime/call-server'
import { askBeforeLoss } from './ask-before-loss'

/**
 * `vi.mock` is moved above the imports, so what its factory uses must be hoisted too. The pause is
 * looked up at each call, which lets a test replace it midway.
 */
const typing = vi.hoisted(() => ({ pause: Promise.resolve() }))
vi.mock('../typing', () => ({ untilTypingPauses: () => typing.pause }))

test('what changes while the question stands open is asked about anew, and only what the user saw last goes', async () => {
  let written = 'first'
  const ask = vi.fn(async () => true)
  // The first call changes the state under its own feet: `first` no longer equals `second`, so it
  // is refused. The next round reads `second` and succeeds.
  const act = vi.fn(async (state: string) => {
    if (act.mock.calls.length === 1) written = 'second'
    if (state !== written) throw new ServerCallError('Changed', 409, 'CHANGED')
  })
  const describe = () => ({ title: 'Discard?', message: written, action: 'Discard' })
  expect(await askBeforeLoss({ describe, readState: async () => written, act, ask })).toBe(true)
  expect(act.mock.calls).toEqual([['first'], ['second']])
  // `[^]` also matches line breaks, needed because a blank line parts the notice from the message.
  expect(ask).toHaveBeenLastCalledWith(expect.objectContaining({ message: expect.stringMatching(/changed[^]*second$/) }))

  ask.mockResolvedValue(false)
  expect(await askBeforeLoss({ describe, readState: async () => written, act, ask })).toBe(false)
  expect(act).toHaveBeenCalledTimes(2)
})

test('a question that took long to put together lets its user finish the sentence that was begun meanwhile', async () => {
  let stopTyping = () => {}
  // Typing begins only while the question is being put together, so a wait before `describe` would
  // miss it.
  const describe = async () => {
    typing.pause = new Promise((resolve) => (stopTyping = resolve))
    return { title: 'Delete?', message: '', action: 'Delete' }
  }
  const ask = vi.fn(async () => false)
  const isGone = askBeforeLoss({ describe, readState: async () => '', act: async () => {}, ask })
  // A timer fires after all pending promise steps, so by now `ask` would have been called if
  // nothing held it back.
  await new Promise((resolve) => setTimeout(resolve))
  expect(ask).not.toHaveBeenCalled()
  stopTyping()
  expect(await isGone).toBe(false)
  expect(ask).toHaveBeenCalledOnce()
})
