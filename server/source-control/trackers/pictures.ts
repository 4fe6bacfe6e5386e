import { z } from 'zod'
import { originOf, type AccountRef } from '../../../src/contract/source-control'
import { parseUrl } from '../../../src/lib/parse-url'
import { HttpFailure } from '../../http/failure'
import { readAtMost } from '../../http/read-at-most'
import type { Environment } from '../../services'
import type { AccountBook } from '../accounts'

/** `url` is the address of a picture as it stands in a text. */
export const pictureQuerySchema = z.object({ provider: z.enum(['github', 'gitlab']), instance: z.string(), accountId: z.string().min(1), url: z.string() })

const largestPicture = 20 * 1024 * 1024
const longestWait = 20_000
const mostRedirects = 3

/** Where GitHub keeps what people have put into their texts. */
const githubStores = /^([\w-]+\.)*(githubusercontent\.com|github-production-[\w-]+\.s3\.amazonaws\.com)$/

/** Pictures in the texts of a private repository: browsers have no sign-in for them, and the token is nothing for a page. */
export async function readPicture(accounts: AccountBook, { hostServiceUrl }: Environment, account: AccountRef, address: string): Promise<Response> {
  const token = await accounts.tokenOf(account)
  const origin = originOf(account)
  let url = parseUrl(address)
  for (let redirects = 0; redirects <= mostRedirects; redirects++) {
    const isOwn = url?.origin === origin
    if (!url || !(isOwn || (account.provider === 'github' && url.protocol === 'https:' && githubStores.test(url.hostname)))) break
    const asked = isOwn && account.provider === 'gitlab' ? uploadAddress(url) : url.href
    const response = await fetch(hostServiceUrl ? asked.replace(/^https:\//, hostServiceUrl) : asked, {
      redirect: 'manual',
      signal: AbortSignal.timeout(longestWait),
      // The stores refuse a second word of who asks, and have no business with it.
      headers: { 'user-agent': 'morvalen', ...(isOwn && { authorization: `Bearer ${token}` }) },
    }).catch(() => null)
    const type = response?.headers.get('content-type')?.split(';')[0] ?? ''
    if (response?.ok && /^image\/[\w.+-]+$/.test(type)) return answerPicture(await readAtMost(response, largestPicture), type)
    await response?.body?.cancel()
    url = parseUrl(response?.headers.get('location') ?? '')
  }
  throw new HttpFailure(404, 'There is no such picture.')
}

/** Its pages want a cookie for what was put into a text; the calls of a program take the token. */
function uploadAddress(url: URL): string {
  const [, project, file] = /^\/(?:-\/project\/)?(.+?)\/uploads\/(\w+\/[^/]+)$/.exec(url.pathname) ?? []
  return project && file ? `${url.origin}/api/v4/projects/${encodeURIComponent(decodeURIComponent(project))}/uploads/${file}` : url.href
}

function answerPicture(picture: Buffer, type: string): Response {
  return new Response(new Uint8Array(picture), { headers: {
    'content-type': type, 'x-content-type-options': 'nosniff', 'cache-control': 'private, max-age=3600',
    'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
  } })
}
