import { useI18n } from '../../../i18n/i18n-provider'
import { IconButton } from '../../../ui/icon-button'
import { useBackInHeader } from '../../../kit/settings/page-back'

/** Before the title of a page that lies below the list of providers. */
export function BackButton({ onClick }: { onClick: () => void }) {
  const { t } = useI18n()
  const label = t('settings.providers.page.back')
  if (useBackInHeader(label, onClick)) return null
  return <IconButton icon="arrow-left" label={label} className="-ms-1.5" onClick={onClick} />
}
