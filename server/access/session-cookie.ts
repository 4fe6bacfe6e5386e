import type { Context } from 'hono'
import { deleteCookie, setCookie } from 'hono/cookie'
import { parse } from 'hono/utils/cookie'

/** Cookies don't tell the ports of a machine apart. */
const nameOf = (port: number) => `morvalen_session_${port}`

export function readSessionCookie(request: Request, port: number): string | undefined {
  const name = nameOf(port)
  return parse(request.headers.get('cookie') ?? '', name)[name]
}

/** Without `maxAge` the browser forgets it when it is closed. */
export function writeSessionCookie(context: Context, port: number, { cookie, maxAge }: { cookie: string; maxAge?: number }): void {
  setCookie(context, nameOf(port), cookie, { httpOnly: true, sameSite: 'Lax', path: '/', secure: isSecure(context), maxAge })
}

export function clearSessionCookie(context: Context, port: number): void {
  deleteCookie(context, nameOf(port), { path: '/', secure: isSecure(context) })
}

/** A proxy or tunnel before this server may speak https with the browser, which the page's origin tells. */
function isSecure({ req }: Context): boolean {
  return req.header('origin')?.startsWith('https:') ?? req.header('x-forwarded-proto') === 'https'
}
