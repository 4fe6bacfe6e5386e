import { z } from 'zod'
import type { linearSessionSchema } from '../../contract/linear'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { originOf, pageOrigin } from '../../runtime/server-address'
import { explainFailure } from '../../sessions/describe-failure'
import type { LinearItem } from '../../sync/comment-draft-storage'
import { toast } from '../../ui/toast'

/** Has the server comment on each issue once a session, if that is switched on there. */
export async function tellOfSession(sessionId: string, issues: readonly LinearItem[]): Promise<void> {
  const url = `${originOf(getApiBaseUrl()) ?? pageOrigin()}/?session=${encodeURIComponent(sessionId)}`
  for (const { workspaceId, identifier } of issues) {
    const body: z.input<typeof linearSessionSchema> = { workspaceId, identifier, sessionId, url }
    await callServer('/api/linear/session-started', z.object({}), { method: 'POST', body }).catch((error: unknown) =>
      toast.warning(translateNow('linear.commentFailed', { reference: identifier }), { description: explainFailure(error) }),
    )
  }
}
