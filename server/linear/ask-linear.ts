/*
 * Puts questions to Linear through `askHost` and makes its answers fit for the rest of the server.
 * A GraphQL answer is checked twice, first for its envelope of data and errors, then against the
 * schema of whoever asks. Errors become failures with a status and mostly a code, so callers need
 * not know Linear's wording. Pictures and token grants take shorter ways of their own.
 */
import { z } from 'zod'
import { linearPictures } from '../../src/contract/linear'
import { parseJson } from '../../src/lib/parse-json'
import { HttpFailure } from '../http/failure'
import type { Environment } from '../environment'
import { askHost, HostAway, HostBusy, readPause } from '../source-control/ask-host'
import { readTokenGrant, type TokenGrant } from '../source-control/browser-sign-ins'
import { fetchPicture } from '../source-control/fetch-picture'

const name = 'Linear'
const place = 'linear.app'

/**
 * `extensions` of an unexpected form count as empty, so that the message beside them is not lost.
 */
const answerSchema = z.object({
  data: z.record(z.string(), z.unknown()).nullish(),
  errors: z
    .array(
      z.object({
        message: z.string(),
        extensions: z
          .object({ code: z.string().optional(), type: z.string().optional(), userPresentableMessage: z.string().optional() })
          .catch({})
          .default({}),
      }),
    )
    .optional(),
})

/** Keys that people make for themselves stand alone, tokens of a sign-in behind a word. */
const writeAuthorization = (token: string) => (token.startsWith('lin_api_') ? token : `Bearer ${token}`)

/** One question to Linear. What isn't there fails with "NOT_FOUND", an ended sign-in with "AUTHENTICATION_REQUIRED". */
export async function askLinear<Schema extends z.ZodType>(
  environment: Pick<Environment, 'hostServiceUrl'>,
  token: string,
  query: string,
  variables: Record<string, unknown>,
  schema: Schema,
): Promise<z.output<Schema>> {
  const { status, headers, body } = await askHost(environment, {
    name,
    place,
    url: 'https://api.linear.app/graphql',
    json: { query, variables },
    authorization: writeAuthorization(token),
    largestAnswer: 8 * 1024 * 1024,
  })
  const answer = answerSchema.safeParse(parseJson(String(body)))
  // The first error decides, and it fails the question even when data came along. A body of
  // another form shows no error here and is left to the schema below.
  const [error] = answer.data?.errors ?? []
  const { code = '', type = '', userPresentableMessage } = error?.extensions ?? {}
  if (code === 'RATELIMITED') throw new HostBusy(name, readPause(headers))
  if (status === 401 || code === 'AUTHENTICATION_ERROR' || type === 'authentication error') {
    // 409, because 401 is what this server answers to callers who are not signed in to it.
    throw new HttpFailure(409, 'Linear takes the sign-in no more. Sign in again in the settings.', { code: 'AUTHENTICATION_REQUIRED' })
  }
  if (error && /not found/i.test(error.message))
    throw new HttpFailure(404, 'Linear has nothing like this for your account.', { code: 'NOT_FOUND' })
  if (error) throw new HttpFailure(422, `Linear: ${userPresentableMessage ?? error.message}`, { code: 'REFUSED' })
  const result = schema.safeParse(answer.data?.data)
  if (result.success) return result.data
  // Names the first field that didn't fit, such as `issues.nodes.1.title` for the second issue of
  // a list.
  throw new HostAway(name, `Linear gave an answer that this program doesn’t understand (${result.error.issues[0]?.path.join('.')}).`)
}

/** A picture that somebody has put into an issue. */
export function readLinearPicture(environment: Pick<Environment, 'hostServiceUrl'>, token: string, address: string): Promise<Response> {
  // The token is written only for addresses of this one origin, since the address comes from the
  // text of an issue and may point anywhere.
  return fetchPicture(environment, address, (url) =>
    url.origin === linearPictures ? { url: url.href, authorization: writeAuthorization(token) } : null,
  )
}

/** Null: Linear has refused. */
export async function askForLinearToken(
  environment: Pick<Environment, 'hostServiceUrl'>,
  form: Record<string, string>,
): Promise<TokenGrant | null> {
  const { status, body } = await askHost(environment, { name, place, url: 'https://api.linear.app/oauth/token', form })
  return status === 200 ? readTokenGrant(parseJson(String(body))) : null
}
