/*
 * Reads the forms and permissions of one session through the sync hooks and draws them as a column
 * of cards, forms above permissions.
 */
import { useSessionForms, useSessionPermissions } from '../../sync/sync-hooks'
import { FormCard } from './forms/form-card'
import { PermissionCard } from './permissions/permission-card'

type RequestCardsProps = { sessionId: string | null | undefined; directory: string | null | undefined }

/** What a session asks, behind its messages: for places without a dock. */
export function RequestCards({ sessionId, directory }: RequestCardsProps) {
  const forms = useSessionForms(sessionId, directory)
  const permissions = useSessionPermissions(sessionId, directory)
  // With nothing asked the wrapper goes too, as its padding would leave an empty gap.
  if (forms.length + permissions.length === 0) return null
  return (
    <div className="flex flex-col gap-2 py-2">
      {forms.map((form) => (
        <FormCard key={form.id} form={form} />
      ))}
      {permissions.map((permission) => (
        <PermissionCard key={permission.id} permission={permission} />
      ))}
    </div>
  )
}
