import { z } from 'zod'
import { originOf, type AccountRef } from '../../../src/contract/source-control'
import type { Environment } from '../../environment'
import type { AccountBook } from '../accounts'
import { fetchPicture } from '../fetch-picture'

/** `url` is the address of a picture as it stands in a text. */
export const pictureQuerySchema = z.object({
  provider: z.enum(['github', 'gitlab']),
  instance: z.string(),
  accountId: z.string().min(1),
  url: z.string(),
})

/** Where GitHub keeps what people have put into their texts. */
const githubStores = /^([\w-]+\.)*(githubusercontent\.com|github-production-[\w-]+\.s3\.amazonaws\.com)$/

/** Pictures in the texts of a private repository: browsers have no sign-in for them, and the token is nothing for a page. */
export async function readPicture(
  accounts: AccountBook,
  environment: Environment,
  account: AccountRef,
  address: string,
): Promise<Response> {
  const token = await accounts.tokenOf(account)
  const origin = originOf(account)
  return fetchPicture(environment, address, (url) => {
    if (url.origin === origin)
      return { url: account.provider === 'gitlab' ? uploadAddress(url) : url.href, authorization: `Bearer ${token}` }
    return account.provider === 'github' && url.protocol === 'https:' && githubStores.test(url.hostname) ? { url: url.href } : null
  })
}

/** GitLab's pages want a cookie for what was put into a text; the calls of a program take the token. */
function uploadAddress(url: URL): string {
  const [, project, file] = /^\/(?:-\/project\/)?(.+?)\/uploads\/(\w+\/[^/]+)$/.exec(url.pathname) ?? []
  return project && file ? `${url.origin}/api/v4/projects/${encodeURIComponent(decodeURIComponent(project))}/uploads/${file}` : url.href
}
