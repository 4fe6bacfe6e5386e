import { z } from 'zod'
import type { linearSessionSchema } from '../../contract/linear'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { isPhoneShell } from '../../runtime/platform'
import { nowhere, originOf, pageOrigin } from '../../runtime/server-address'
import { explainFailure } from '../../sessions/describe-failure'
import type { LinearItem } from '../../sync/comment-draft-storage'
import { toast } from '../../ui/toast'

/** Has the server comment on each issue once a session, if that is switched on there. */
export async function tellOfSession(sessionId: string, issues: readonly LinearItem[]): Promise<void> {
  // The page of a shell comes from the shell itself, where nobody else can look.
  const origin = originOf(getApiBaseUrl()) ?? (isPhoneShell() ? '' : pageOrigin())
  const url = /^https?:/.test(origin) && origin !== nowhere ? `${origin}/?session=${encodeURIComponent(sessionId)}` : undefined
  for (const { workspaceId, identifier } of issues) {
    const body: z.input<typeof linearSessionSchema> = { workspaceId, identifier, sessionId, url }
    await callServer('/api/linear/session-started', z.object({}), { method: 'POST', body }).catch((error: unknown) =>
      toast.warning(translateNow('linear.commentFailed', { reference: identifier }), { description: explainFailure(error) }),
    )
  }
}
