import { proveToken } from './token-proof'

const nameLength = 8

/** How a signature names its token. Too little to guess the rest by. */
export const nameOfToken = (token: string): string => token.slice(0, nameLength)

/**
 * People copy the addresses of pictures, and pass them on. So no token stands there, but what only its holder can write: it opens this
 * one address. `path` begins at the server's root, whatever a proxy puts before it.
 */
export function signAddress(token: string, path: string, query: Iterable<[name: string, value: string]>): string {
  return `${nameOfToken(token)}.${proveToken(token, JSON.stringify([path, ...query]))}`
}
