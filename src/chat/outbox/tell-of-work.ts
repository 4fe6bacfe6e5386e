import type { OutgoingMessage } from './outbox'

/** Issues that go along with a message hear of the session that works on them, where their tracker is to be told. Nobody waits for that. */
export function tellOfWork({
  content,
  target: {
    identity: { sessionId },
  },
}: Pick<OutgoingMessage, 'content' | 'target'>): void {
  const issues = content.drafts.flatMap(({ reference }) => (reference?.kind === 'linear' ? reference : []))
  if (!sessionId || issues.length === 0) return
  import('../../source-control/linear/tell-of-session').then(({ tellOfSession }) => tellOfSession(sessionId, issues)).catch(() => {})
}
