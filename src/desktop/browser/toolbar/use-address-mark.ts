import { spaceIdOfDirectory } from '../../../contract/space-folders'
import { useI18n } from '../../../i18n/i18n-provider'
import { isLoopbackUrl } from '../../../shell/context-panel/preview-urls'

/** Tells that an address of "this machine" means that of an isolated space. */
export function useAddressMark(directory: string, address: string): { icon: 'box-3'; label: string } | null {
  const { t } = useI18n()
  return spaceIdOfDirectory(directory) && isLoopbackUrl(address) ? { icon: 'box-3', label: t('contextPanel.browser.spaceAddress') } : null
}
