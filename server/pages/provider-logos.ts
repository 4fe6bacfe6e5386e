import { createRequire } from 'node:module'
import { servedProviderLogos } from '../../src/contract/provider-logos'

/** A file of an installed package, so that no outside service learns which providers are in use. Null where there is none. */
export function findProviderLogo(providerId: string): string | null {
  const file = servedProviderLogos.get(providerId)
  return file ? createRequire(import.meta.url).resolve(file) : null
}
