/*
 * Checks that two calls with the same name and input are told apart by folder, and that one is
 * still found when the folder is spelled otherwise.
 */
import { expect, it } from 'vitest'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import { OpenCalls } from './open-calls'

it('tells apart two sessions that do the same at once', async () => {
  // The constructor hands over its listener, which takes the place of this empty function.
  let tell = (_event: OpenCodeEvent) => {}
  const calls = new OpenCalls({ onEvent: (listener) => ((tell = listener), () => {}), onGap: () => () => {} })
  for (const place of ['one', 'two']) {
    for (const type of ['session.tool.input.started', 'session.tool.called']) {
      const data = { id: `call-${place}`, sessionID: place, name: 'morvalen_web', input: { action: 'snapshot' } }
      tell({ id: '', created: 0, type, data, location: { directory: `/${place}` } })
    }
  }
  const claim = async (folder: string) => (await calls.claim('web', { action: 'snapshot' }, folder))?.sessionID
  // No call has the second folder, so after the short wait the name and input decide. Only 'one'
  // is left, as the first claim took 'two' away.
  expect([await claim('/two'), await claim('/a link to one')]).toEqual(['two', 'one'])
})
