/*
 * Runs links of several forms through `parsePhoneLink` and compares whole results: the `dir` of a
 * session link must not turn up in its answer.
 */
import { expect, test } from 'vitest'
import { parsePhoneLink } from './phone-link'

// `Ses_1` keeps its capital because only the kind is lowercased; `view/terminal` has the right
// scheme but no entry in `views`.
test.each([
  ['morvalen://session/ses_1?message=msg_1&dir=/elsewhere', { kind: 'session', sessionId: 'ses_1', messageId: 'msg_1' }],
  ['morvalen:session/Ses_1', { kind: 'session', sessionId: 'Ses_1', messageId: null }],
  ['morvalen://session', null],
  ['morvalen://new?project=p', { kind: 'draft', directory: null, projectId: 'p' }],
  ['morvalen://settings/git', { kind: 'settings', page: 'git' }],
  ['morvalen://settings?section=git', { kind: 'settings', page: 'git' }],
  ['morvalen://changes/docs/a%20guide.md', { kind: 'changes', path: 'docs/a guide.md', isStaged: false }],
  ['morvalen://changes?path=guide.md&staged=true', { kind: 'changes', path: 'guide.md', isStaged: true }],
  ['morvalen://view/terminal', null],
  ['https://desk.test/session/ses_1', null],
  ['no link', null],
])('%s leads to %j', (text, link) => expect(parsePhoneLink(text)).toEqual(link))
