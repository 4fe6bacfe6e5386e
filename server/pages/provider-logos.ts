import { createRequire } from 'node:module'
import { servedProviderLogos } from '../../src/contract/provider-logos'

/** A file of the installed icon set, so that no outside service learns which providers are in use. Null where there is none. */
export function findProviderLogo(providerId: string): string | null {
  const name = servedProviderLogos.get(providerId)
  return name ? createRequire(import.meta.url).resolve(`remixicon/icons/Logos/${name}-fill.svg`) : null
}
