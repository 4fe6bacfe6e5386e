import { scopeOfAddress } from '../http/address-calls'
import { arrivalOf } from '../http/arrival'
import type { Authority, Caller, Holder, Way } from '../services'
import { Rights } from './rights'
import { UrlTokens } from './url-tokens'

const everybodyHere: Holder = { kind: 'local', id: '' }

/**
 * Tells who makes a request. Without an interface password whoever reaches the server directly has authority. With one
 * nobody has, since there is no way to sign in: a password must never be set and mean nothing.
 */
export function createAuthority(isPasswordSet: () => boolean): Authority & { passwordChanged(): void } {
  const urlTokens = new UrlTokens()
  const rights = new Rights()
  const callerOfToken = (request: Request, way: Way): Caller | null => {
    const { pathname, searchParams } = new URL(request.url)
    const caller = urlTokens.find(searchParams.get('mv_url_token') ?? '', scopeOfAddress(pathname))
    return caller && mayComeBy(caller, way) ? { ...caller, way } : null
  }
  return {
    async identify(request, { allowUrlToken }) {
      const { way } = arrivalOf(request)
      // No client tokens are given out here. Whoever sends one must learn that it is void, to get rid of it.
      if (/^bearer /i.test(request.headers.get('authorization') ?? '')) return null
      // A token that a restart of the server made void harms nobody who has authority without it.
      const caller = allowUrlToken ? callerOfToken(request, way) : null
      if (caller) return caller
      return !isPasswordSet() && mayComeBy(everybodyHere, way) ? rights.callerOf(everybodyHere, way) : null
    },
    holdsUrlToken: (request) => callerOfToken(request, arrivalOf(request).way) !== null,
    mintUrlToken: (caller, scope) => urlTokens.mint(caller, scope),
    isValid: ({ kind }) => kind === 'local' && !isPasswordSet(),
    noteUse() {},
    passwordChanged: () => rights.end(everybodyHere),
  }
}

/** Strangers come by tunnel and relay: nobody is trusted there for merely reaching the server. */
function mayComeBy({ kind }: Holder, way: Way): boolean {
  return kind !== 'local' || way === 'machine' || way === 'network'
}
