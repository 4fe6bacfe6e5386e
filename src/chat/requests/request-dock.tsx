import { AnimatePresence } from 'motion/react'
import { memo, useEffect, useMemo, useState } from 'react'
import type { FormRequest } from '../../runtime/opencode/records'
import { globalFormSessionId } from '../../sync/events/event-directory'
import { hideAnnouncement } from '../../sync/requests/request-toasts'
import { useSessionForms, useSessionPermissions } from '../../sync/sync-hooks'
import { FormDock } from './forms/form-dock'
import { PermissionDock } from './permissions/permission-dock'

type Id = string | null | undefined

/** Forms that belong to no session, a tool server's for instance, are asked in every chat, also in one that has not begun. */
function useWaitingForms(sessionId: Id, directory: Id): readonly FormRequest[] {
  const own = useSessionForms(sessionId, directory)
  const common = useSessionForms(globalFormSessionId, directory)
  return useMemo(() => (common.length > 0 ? [...own, ...common] : own), [own, common])
}

export function useHasRequests(sessionId: Id, directory: Id): boolean {
  const permissions = useSessionPermissions(sessionId, directory)
  const forms = useWaitingForms(sessionId, directory)
  return Boolean(sessionId) && forms.length + permissions.length > 0
}

type RequestDockProps = {
  sessionId: Id
  directory: Id
  hidden?: boolean
  /** Something else needs its room. */
  givesWay?: boolean
}

/** What the session and its subagents ask, above the composer. */
export const RequestDock = memo(function RequestDock({ sessionId, directory, hidden = false, givesWay = false }: RequestDockProps) {
  const permissions = useSessionPermissions(sessionId, directory)
  const forms = useWaitingForms(sessionId, directory)
  // Permissions come first, but don't take away a form that the user may be typing into.
  const [shownFormId, setShownFormId] = useState<string>()
  const form = permissions.length === 0 || forms[0]?.id === shownFormId ? forms[0] : undefined
  if (form?.id !== shownFormId) setShownFormId(form?.id)

  useEffect(() => {
    forms.forEach((request) => hideAnnouncement('form', request))
    permissions.forEach((request) => hideAnnouncement('permission', request))
  }, [forms, permissions])

  return (
    <AnimatePresence key={sessionId}>
      {!hidden && form && <FormDock key={form.id} form={form} forms={forms} others={forms.length - 1 + permissions.length} givesWay={givesWay} />}
      {!hidden && !form && permissions.length > 0 && <PermissionDock key="permissions" permissions={permissions} givesWay={givesWay} />}
    </AnimatePresence>
  )
})
