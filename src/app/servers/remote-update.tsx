import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import type { ServerUpdate } from './follow-server-updates'

/** Whether the server elsewhere is up to date. The desktop shell looks after its own one only. */
export function RemoteUpdate({ update: { info, isChecking, error }, onOpen }: { update: ServerUpdate; onOpen: () => void }) {
  const { t } = useI18n()
  const version = info?.version ?? ''
  // Without a version the server has nobody to ask.
  const state = isChecking ? t('header.services.remoteUpdate.checking') : (error ?? (version && t('header.services.remoteUpdate.upToDate')))
  if (!info?.available && !state) return null
  return (
    <div className="mb-1 border-b pb-1">
      {info?.available ? (
        <Button variant="ghost" size="sm" className="w-full justify-start px-2 text-info" onClick={onOpen}>
          <Icon name="download" />
          {t('header.services.remoteUpdate.actions.open', { version })}
        </Button>
      ) : (
        <p role="status" className="px-2 py-1 text-meta text-muted-foreground wrap-anywhere">
          {state}
        </p>
      )}
    </div>
  )
}
