import { useEffect, useState } from 'react'
import { parseUrl } from '../../lib/parse-url'
import { getApiBaseUrl, getRelayTunnel } from '../../runtime/endpoint'
import { readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { hasHostKeeper } from '../../runtime/hosts/host-keeper'
import { initialLocalOrigin, resolveCurrentInstance, withLocalInstance } from '../../runtime/hosts/instances'
import { pageOrigin } from '../../runtime/server-address'

const nameByAddress = () => (getRelayTunnel() ? 'Morvalen' : (parseUrl(getApiBaseUrl() || pageOrigin())?.host ?? 'Morvalen'))

/** Names the server that asks for a password, so that nobody enters that of another one: as it is saved, else by its address. */
export function useServerName(): string {
  const [label, setLabel] = useState<string | null>(null)
  useEffect(() => {
    if (!hasHostKeeper()) return
    readDesktopHosts().then(({ hosts, localOrigin = initialLocalOrigin() }) => {
      const { id } = resolveCurrentInstance(withLocalInstance(hosts, localOrigin))
      setLabel(hosts.find((host) => host.id === id)?.label ?? null)
    }, () => {})
  }, [])
  return label ?? nameByAddress()
}
