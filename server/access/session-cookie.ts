import type { Context } from 'hono'
import { deleteCookie, setCookie } from 'hono/cookie'
import { parse } from 'hono/utils/cookie'

/** Cookies don't tell the ports of a machine apart. */
const nameOf = (port: number) => `morvalen_session_${port}`

/** Also those that pages of other ports have set under the same name for some of our paths. These come first. */
export function readSessionCookies(request: Request, port: number): string[] {
  const name = nameOf(port)
  const cookies = request.headers.get('cookie')?.split(';') ?? []
  return cookies.flatMap((cookie) => parse(cookie, name)[name] ?? [])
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
