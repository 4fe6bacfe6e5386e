/*
 * Pins which toast key describeSendFailure picks for an error: each row pairs one failure with the
 * last part of its key, and an unknown failure has to fall back to messageSendFailed with its own
 * words.
 */
import { expect, test } from 'vitest'
import { withCode } from '../../lib/error-code'
import { markNetworkFailure, OpenCodeApiError } from '../../runtime/opencode/errors'
import { describeSendFailure } from './send-failure'

const refused = (detail: string, status?: number) => new OpenCodeApiError('session.prompt', detail, { status })

// In the first row only the appended status carries the 413; in the second only the message does.
// The fourth and fifth find a code on the error or on its cause.
test.each([
  [refused('unexpected status', 413), 'attachmentsTooLarge'],
  [new Error('413 after a timeout'), 'attachmentsTooLarge'],
  [refused('ENOSPC: no space left on device, write', 500), 'diskFull'],
  [withCode(new Error('Not sent'), 'server-changed'), 'serverChanged'],
  [new Error('Not sent', { cause: withCode(new Error('Too late'), 'agent-silent') }), 'agentSilent'],
  [markNetworkFailure(refused('transport failure')), 'unreachable'],
  [markNetworkFailure(new OpenCodeApiError('session.command', 'transport failure')), 'commandUnconfirmed'],
])('%s is told as %s', (error, key) => {
  expect(describeSendFailure(error)).toEqual({ key: `chat.chatInput.toast.${key}` })
})

test('an unknown failure keeps its own words, and a number inside an id is no status', () => {
  expect(describeSendFailure(refused('There is no message msg_a413f', 404))).toEqual({
    key: 'chat.chatInput.toast.messageSendFailed',
    detail: 'There is no message msg_a413f',
  })
})
