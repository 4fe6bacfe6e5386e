import { parseUrl } from '../../src/lib/parse-url'
import { HttpFailure } from '../http/failure'
import { readAtMost } from '../http/read-at-most'
import type { Environment } from '../environment'

const largestPicture = 20 * 1024 * 1024
const longestWait = 20_000
const mostRedirects = 3

/** `authorization`: left out for stores that refuse a second word of who asks, and have no business with it. */
type PictureCall = { url: string; authorization?: string }

/** Fetches a picture for a browser, which has no sign-in there. `callFor` answers null for places that are not to be asked. */
export async function fetchPicture(
  { hostServiceUrl }: Pick<Environment, 'hostServiceUrl'>,
  address: string,
  callFor: (url: URL) => PictureCall | null,
): Promise<Response> {
  let url = parseUrl(address)
  for (let redirects = 0; redirects <= mostRedirects; redirects++) {
    const call = url && callFor(url)
    if (!call) break
    const response = await fetch(hostServiceUrl ? call.url.replace(/^https:\//, hostServiceUrl) : call.url, {
      redirect: 'manual',
      signal: AbortSignal.timeout(longestWait),
      headers: { 'user-agent': 'morvalen', ...(call.authorization && { authorization: call.authorization }) },
    }).catch(() => null)
    const type = response?.headers.get('content-type')?.split(';')[0] ?? ''
    if (response?.ok && /^image\/[\w.+-]+$/.test(type)) return answerPicture(await readAtMost(response, largestPicture), type)
    await response?.body?.cancel()
    url = parseUrl(response?.headers.get('location') ?? '')
  }
  throw new HttpFailure(404, 'There is no such picture.')
}

function answerPicture(picture: Buffer, type: string): Response {
  return new Response(new Uint8Array(picture), {
    headers: {
      'content-type': type,
      'x-content-type-options': 'nosniff',
      'cache-control': 'private, max-age=3600',
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
    },
  })
}
