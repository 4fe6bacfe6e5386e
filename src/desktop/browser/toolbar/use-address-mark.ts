/*
 * Gives an address an icon and a label if it is a loopback address and the directory belongs to a
 * space, and null otherwise.
 */
import { spaceIdOfDirectory } from '../../../contract/space-folders'
import { useI18n } from '../../../i18n/i18n-provider'
import { useSessionSpace } from '../../../sessions/spaces/session-spaces'
import { isLoopbackUrl } from '../../../shell/context-panel/preview-urls'

/** Tells of which isolated space an address of "this machine" is. */
export function useAddressMark(directory: string, address: string): { icon: 'box-3'; label: string } | null {
  const { t } = useI18n()
  const space = useSessionSpace(directory)
  // Must stay below the hooks, which React needs in the same order on every render.
  if (!spaceIdOfDirectory(directory) || !isLoopbackUrl(address)) return null
  // The directory can have a space id while the space itself isn't found; the label then goes
  // without a name.
  return {
    icon: 'box-3',
    label: space ? t('contextPanel.browser.spaceAddressOf', { name: space.name }) : t('contextPanel.browser.spaceAddress'),
  }
}
