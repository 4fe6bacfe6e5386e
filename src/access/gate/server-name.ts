import { useEffect, useState } from 'react'
import { readServerName, serverNameByAddress } from '../../runtime/hosts/server-name'

/** Names the server that asks for a password, so that nobody enters that of another one: as it is saved, else by its address. */
export function useServerName(): string {
  const [name, setName] = useState<string | null>(null)
  useEffect(() => void readServerName().then(setName, () => {}), [])
  return name ?? serverNameByAddress()
}
