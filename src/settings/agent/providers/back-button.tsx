import { useI18n } from '../../../i18n/i18n-provider'
import { IconButton } from '../../../ui/icon-button'

/** Before the title of a page that lies below the list of providers. */
export function BackButton({ onClick }: { onClick: () => void }) {
  const { t } = useI18n()
  return <IconButton icon="arrow-left" label={t('settings.providers.page.back')} className="-ms-1.5" onClick={onClick} />
}
