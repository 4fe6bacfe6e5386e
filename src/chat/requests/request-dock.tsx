import { AnimatePresence } from 'motion/react'
import { memo, useEffect, useState } from 'react'
import { useIsChatCovered } from '../../sessions/chat-scope'
import { hideAnnouncement } from '../../sync/requests/request-toasts'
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
  const permissions = useSessionPermissions(sessionId, directory)
  const forms = useWaitingForms(sessionId, directory)
  // Permissions come first, but don't take away a form that the user may be typing into.
  const [shownFormId, setShownFormId] = useState<string>()
  const form = permissions.length === 0 || forms[0]?.id === shownFormId ? forms[0] : undefined
  if (form?.id !== shownFormId) setShownFormId(form?.id)

  const isCovered = useIsChatCovered()
  useEffect(() => {
    if (isCovered) return
    forms.forEach((request) => hideAnnouncement('form', request))
    permissions.forEach((request) => hideAnnouncement('permission', request))
  }, [forms, permissions, isCovered])

  return (
    <AnimatePresence key={sessionId}>
      {!hidden && form && (
        <FormDock key={form.id} form={form} forms={forms} others={forms.length - 1 + permissions.length} givesWay={givesWay} />
      )}
      {!hidden && !form && permissions.length > 0 && <PermissionDock key="permissions" permissions={permissions} givesWay={givesWay} />}
    </AnimatePresence>
  )
})
