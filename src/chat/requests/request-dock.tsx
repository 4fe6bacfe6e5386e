/*
 * Decides which request of a chat is shown in the dock, a form or the group of permissions, and
 * renders that one. Both lists come from the sync hooks with the wanted request moved to the
 * front, so the choice below looks only at the first entries. The id of the shown form is kept as
 * state, because the choice depends on what was shown before.
 */
import { AnimatePresence } from 'motion/react'
import { memo, useEffect, useMemo, useState } from 'react'
import { useIsChatCovered } from '../../sessions/chat-scope'
import { hideAnnouncement } from '../../sync/requests/request-toasts'
import { useWantedRequestStore } from '../../sync/requests/wanted-request-store'
import { useSessionPermissions } from '../../sync/sync-hooks'
import { FormDock } from './forms/form-dock'
import { PermissionDock } from './permissions/permission-dock'
import { useWaitingForms } from './waiting-requests'

type Id = string | null | undefined

type RequestDockProps = {
  sessionId: Id
  directory: Id
  hidden?: boolean
  /** Something else needs its room. */
  givesWay?: boolean
}

/** What the session and its subagents ask, above the composer. */
export const RequestDock = memo(function RequestDock({ sessionId, directory, hidden = false, givesWay = false }: RequestDockProps) {
  const wantedId = useWantedRequestStore((state) => state.requestId)
  const permissions = useWantedFirst(useSessionPermissions(sessionId, directory), wantedId)
  const forms = useWantedFirst(useWaitingForms(sessionId, directory), wantedId)
  // Permissions come first, but don't take away a form that the user may be typing into.
  const [shownFormId, setShownFormId] = useState<string>()
  // With form f1 shown, a new permission p1 leaves f1 in place. If p1 becomes the wanted one, the
  // permissions take over and f1 waits until they are gone or it is wanted itself.
  const isFormFirst = permissions.length === 0 || (forms[0]?.id === shownFormId && permissions[0]?.id !== wantedId)
  const form = isFormFirst || forms[0]?.id === wantedId ? forms[0] : undefined
  // Set while rendering, so React renders again before the children do. The condition ends this
  // after one round.
  if (form?.id !== shownFormId) setShownFormId(form?.id)

  const isCovered = useIsChatCovered()
  useEffect(() => {
    // A covered chat keeps its announcements. Uncovering it runs the effect again.
    if (isCovered) return
    forms.forEach((request) => hideAnnouncement('form', request))
    permissions.forEach((request) => hideAnnouncement('permission', request))
  }, [forms, permissions, isCovered])

  return (
    <AnimatePresence key={sessionId}>
      {!hidden && form && (
        <FormDock key={form.id} form={form} forms={forms} others={forms.length - 1 + permissions.length} givesWay={givesWay} />
      )}
      {!hidden && !form && permissions.length > 0 && (
        <PermissionDock key="permissions" permissions={permissions} wantedId={wantedId} givesWay={givesWay} />
      )}
    </AnimatePresence>
  )
})

function useWantedFirst<Request extends { id: string }>(requests: readonly Request[], wantedId: string | null): readonly Request[] {
  return useMemo(() => {
    const wanted = requests.find(({ id }) => id === wantedId)
    // Without a wanted request the same array is returned, which keeps the effect above from
    // running needlessly.
    return wanted ? [wanted, ...requests.filter((request) => request !== wanted)] : requests
  }, [requests, wantedId])
}
