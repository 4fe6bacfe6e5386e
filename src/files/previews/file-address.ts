import { useEffect, useState } from 'react'
import { loadableAddress } from '../../runtime/loadable-address'
import { captureRuntime } from '../../runtime/runtime-guard'
import { signedAsset } from '../../runtime/signed-asset'
import { ensureRealtimeAuthToken } from '../../runtime/url-token'
import { accessTo } from '../../kit/files/files-api'

type AddressedFile = {
  path: string
  /** The workspace. */
  directory: string
  /** Other content has another address: the browser would go on showing what it has. */
  version: { size: number; mtimeMs?: number } | undefined
}

/** What pictures, players and fonts load a file from; null until it is known. `renewAddress`: for when they can't any more, since it runs out. */
export function useFileAddress({ path, directory, version }: AddressedFile): { address: string | null; renewAddress(): void } {
  const content = version ? `${version.size}-${version.mtimeMs ?? 0}` : ''
  const key = JSON.stringify([path, directory, content])
  const [known, setKnown] = useState({ key: '', address: '' })
  const [round, setRound] = useState(0)
  useEffect(() => {
    const runtime = captureRuntime()
    let isWanted = true
    const build = async () => {
      if (!isWanted || !runtime.isCurrent()) return
      const query = { path, ...accessTo(path, directory), content: content || undefined }
      const own = signedAsset('/api/fs/raw', query)
      const address = await loadableAddress(own).catch(() => own)
      if (isWanted && runtime.isCurrent()) setKnown({ key, address })
    }
    // Without token or file the element itself says that it can't load the file.
    ensureRealtimeAuthToken().then(build, build)
    return () => {
      isWanted = false
    }
  }, [key, path, directory, content, round])
  return { address: known.key === key ? known.address : null, renewAddress: () => setRound((count) => count + 1) }
}
