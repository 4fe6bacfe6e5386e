import { useEffect, useState } from 'react'
import type { UpdateCheckResult } from '../../contract/updates'
import { useI18n } from '../../i18n/i18n-provider'
import { captureRuntime } from '../../runtime/runtime-guard'
import { fetchServerUpdateCheck } from '../../shell/updates/update-check'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { UpdateDialog } from '../updates/update-dialog'

/** The desktop shell looks after its own server only. Shows nothing while there is no newer version. */
export function RemoteUpdate() {
  const { t } = useI18n()
  const [info, setInfo] = useState<UpdateCheckResult | null>(null)
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    const runtime = captureRuntime()
    fetchServerUpdateCheck().then((found) => runtime.isCurrent() && setInfo(found), () => {})
  }, [])
  if (!info?.available) return null
  return (
    <div className="mb-1 border-b pb-1">
      <Button variant="ghost" size="sm" className="w-full justify-start px-2 text-info" onClick={() => setOpen(true)}>
        <Icon name="download" />
        {t('header.services.remoteUpdate.actions.open', { version: info.version ?? '' })}
      </Button>
      <UpdateDialog open={isOpen} onOpenChange={setOpen} info={info} runtimeType="web" />
    </div>
  )
}
