import { signAddress } from '../lib/signed-address'
import type { Query } from './server-address'
import { getRuntimeUrls } from './urls'
import { currentRuntimeUrlToken } from './url-token'

/** The address of a file of the server, for elements that load it themselves. Ask for a token first. */
export function signedAsset(path: string, query: Query): string {
  const urls = getRuntimeUrls()
  const token = currentRuntimeUrlToken()
  const address = urls.api(path, query)
  if (!token) return address
  const signature = signAddress(token, path, new URLSearchParams(address.slice(address.indexOf('?') + 1)))
  return urls.assetWithUrlToken(path, signature, query)
}
