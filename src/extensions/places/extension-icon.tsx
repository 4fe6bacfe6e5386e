import { extensionFilesPath, type Guest } from '../../contract/extensions'
import { canElementsLoad } from '../../runtime/loadable-address'
import { getRuntimeUrls } from '../../runtime/urls'
import { Icon } from '../../ui/icons/icon'

/** The address of the picture that a package brings along. */
export function extensionIconSource({ icon, filesKey }: Pick<Guest, 'icon' | 'filesKey'>): string | undefined {
  if (!icon || !canElementsLoad()) return undefined
  return getRuntimeUrls().api(`${extensionFilesPath}${filesKey}/${icon.split('/').map(encodeURIComponent).join('/')}`)
}

export function ExtensionIcon({ guest, className = 'size-4' }: { guest: Guest; className?: string }) {
  const source = extensionIconSource(guest)
  return source ? <img src={source} alt="" className={`shrink-0 object-contain ${className}`} /> : <Icon name="puzzle" className={`shrink-0 ${className}`} />
}
