import { scopeOfAddress } from '../http/address-calls'
import type { Authority } from '../services'
import { UrlTokens } from './url-tokens'

/**
 * Tells who makes a request. Without an interface password whoever reaches the server directly has authority. With one
 * nobody has, since there is no way to sign in: a password must never be set and mean nothing.
 */
export function createAuthority(isPasswordSet: () => boolean): Authority {
  const urlTokens = new UrlTokens()
  const callerOfToken = (request: Request) => {
    const { pathname, searchParams } = new URL(request.url)
    return urlTokens.find(searchParams.get('mv_url_token') ?? '', scopeOfAddress(pathname))
  }
  return {
    async identify(request, { allowUrlToken }) {
      if (isPasswordSet()) return null
      // No client tokens are given out here. Whoever sends one must learn that it is void, to get rid of it.
      if (/^bearer /i.test(request.headers.get('authorization') ?? '')) return null
      // A token that a restart of the server made void harms nobody who has authority without it.
      return (allowUrlToken && callerOfToken(request)) || { kind: 'local' }
    },
    holdsUrlToken: (request) => callerOfToken(request) !== null,
    mintUrlToken: (caller, scope) => urlTokens.mint(caller, scope),
  }
}
