/*
 * Lists the containers that a place reports as forgotten, and lets the user delete them one at a
 * time. The list comes from a read of the place's address, and deleting calls the same address
 * with the id added. After each attempt the list is read again instead of being edited here.
 */
import { useCallback } from 'react'
import { z } from 'zod'
import { type ForgottenSpace, forgottenSpace } from '../../contract/spaces'
import { formatDate } from '../../i18n/format-date'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { callServer } from '../../runtime/call-server'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { useRead } from '../../kit/use-read'

/** Containers of this server that it doesn't know any more. Only the user can tell whether anything in them is wanted. */
export function ForgottenRows({ placeId }: { placeId: string }) {
  const { t } = useI18n()
  const address = `/api/spaces/places/${placeId}/forgotten`
  // Depends on the address alone, so the reader changes with the place and not with each render.
  const read = useCallback((signal: AbortSignal) => callServer(address, z.array(forgottenSpace), { signal }), [address])
  const { value: spaces, again } = useRead(read)
  // Covers loading, an empty list and a failed first read alike: the warning and the rows appear
  // only when there is something to decide on.
  if (!spaces || spaces.length === 0) return null

  const remove = async ({ id, name }: ForgottenSpace) => {
    // Deletion waits for an explicit yes. Declining returns before any call, and so without a new
    // read.
    const isAgreed = await confirmQuestion.ask({
      title: t('settings.morvalen.spaces.forgotten.deleteTitle', { name }),
      message: t('settings.morvalen.spaces.forgotten.deleteInfo'),
      action: t('settings.morvalen.spaces.forgotten.delete'),
      decline: t('settings.morvalen.spaces.forgotten.keep'),
      destructive: true,
    })
    if (!isAgreed) return
    // The error is turned into a toast here, so the read below runs after a failure too. A
    // container that couldn't be deleted thus stays listed if the server still reports it.
    await callServer(`${address}/${id}`, z.null(), { method: 'DELETE' }).catch((error: Error) =>
      toast.failure(t('settings.morvalen.spaces.forgotten.failed'), error),
    )
    again()
  }
  return (
    <div>
      <p className="px-3.5 pt-2.5 text-warning">{t('settings.morvalen.spaces.forgotten.info')}</p>
      {spaces.map((space) => (
        <SettingsCardRow
          key={space.id}
          label={space.name}
          description={t('settings.morvalen.spaces.forgotten.made', {
            time: formatDate(new Date(space.createdAt), { dateStyle: 'medium', timeStyle: 'short' }),
            container: space.container,
          })}
        >
          <Button
            variant="outline"
            size="sm"
            aria-label={t('settings.morvalen.spaces.forgotten.deleteAria', { name: space.name })}
            onClick={() => void remove(space)}
          >
            {t('settings.morvalen.spaces.forgotten.delete')}
          </Button>
        </SettingsCardRow>
      ))}
    </div>
  )
}
