import { useEffect, useState } from 'react'
import { extensionFilesPath, type Guest } from '../../contract/extensions'
import { loadableAddress } from '../../runtime/loadable-address'
import { getRuntimeUrls } from '../../runtime/urls'
import { Icon } from '../../ui/icons/icon'

/** The address of the picture that a package brings along. */
export async function findExtensionIcon({ icon, filesKey }: Pick<Guest, 'icon' | 'filesKey'>): Promise<string | undefined> {
  if (!icon) return undefined
  const address = getRuntimeUrls().api(`${extensionFilesPath}${filesKey}/${icon.split('/').map(encodeURIComponent).join('/')}`)
  return loadableAddress(address).catch(() => undefined)
}

export function ExtensionIcon({ guest, className = 'size-4' }: { guest: Guest; className?: string }) {
  const { icon, filesKey } = guest
  const [source, setSource] = useState<string>()
  useEffect(() => {
    let isWanted = true
    void findExtensionIcon({ icon, filesKey }).then((found) => isWanted && setSource(found))
    return () => {
      isWanted = false
    }
  }, [icon, filesKey])
  return source ? (
    <img src={source} alt="" className={`shrink-0 object-contain ${className}`} />
  ) : (
    <Icon name="puzzle" className={`shrink-0 ${className}`} />
  )
}
