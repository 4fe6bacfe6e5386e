import { useMemo } from 'react'
import type { FormRequest } from '../../runtime/opencode/records'
import { globalFormSessionId } from '../../sync/events/event-directory'
import { useSessionForms, useSessionPermissions } from '../../sync/sync-hooks'

type Id = string | null | undefined

/** Forms that belong to no session, a tool server's for instance, are asked in every chat, also in one that has not begun. */
export function useWaitingForms(sessionId: Id, directory: Id): readonly FormRequest[] {
  const own = useSessionForms(sessionId, directory)
  const common = useSessionForms(globalFormSessionId, directory)
  return useMemo(() => (common.length > 0 ? [...own, ...common] : own), [own, common])
}

export function useHasRequests(sessionId: Id, directory: Id): boolean {
  const permissions = useSessionPermissions(sessionId, directory)
  const forms = useWaitingForms(sessionId, directory)
  return Boolean(sessionId) && forms.length + permissions.length > 0
}
