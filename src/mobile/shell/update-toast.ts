import { useEffect, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { isAndroid } from '../../runtime/phone-plugins'
import { useUpdateStore } from '../../shell/updates/update-store'
import { openExternalLink } from '../../ui/external-link'
import { toast } from '../../ui/toast'

const id = 'mobile-update'
/** Holds the version that the user doesn't want to hear of again. */
const dismissedKey = 'morvalen.update.dismissed'

/** Android phones may get the application from elsewhere than a shop, which would update it by itself. */
export function useMobileUpdateToast(): void {
  const { t } = useI18n()
  const version = useUpdateStore(({ available, info }) => (available ? info?.version : undefined))
  const address = useUpdateStore(({ info }) => info?.downloadUrl)
  const isOwn = useUpdateStore(({ runtimeType }) => runtimeType === 'mobile')
  const told = useRef<string | null>(null)
  useEffect(() => {
    if (!isAndroid() || !isOwn || !version || !address) return toast.dismiss(id)
    if (localStorage.getItem(dismissedKey) === version || told.current === version) return
    told.current = version
    toast.info(t('mobileUpdate.toast.available.title'), {
      id,
      description: t('mobileUpdate.toast.available.description', { version }),
      duration: Infinity,
      action: { label: t('mobileUpdate.toast.actions.download'), onClick: () => void openExternalLink(address) },
      cancel: { label: t('mobileUpdate.toast.actions.dismiss'), onClick: () => localStorage.setItem(dismissedKey, version) },
    })
  }, [isOwn, version, address, t])
}
