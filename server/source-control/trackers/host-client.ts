import { z } from 'zod'
import { instanceKey, originOf, type AccountRef } from '../../../src/contract/source-control'
import { parseJson } from '../../../src/lib/parse-json'
import { HttpFailure } from '../../http/failure'
import type { Environment } from '../../environment'
import type { AccountBook } from '../accounts'
import { askHost, HostAway, HostBusy, type HostAnswer, type HostQuestion } from '../ask-host'

type Options = Omit<HostQuestion, 'name' | 'place' | 'url' | 'authorization' | 'form'>

/** By account. Whoever goes on asking when all questions are used up only makes the pause longer. */
export type HostPauses = Map<string, HostBusy>

const largestAnswer = 16 * 1024 * 1024

const graphqlAnswer = z.object({
  data: z.record(z.string(), z.unknown()).nullish(),
  errors: z
    .array(z.object({ type: z.string().optional(), message: z.string(), path: z.array(z.union([z.string(), z.number()])).nullish() }))
    .optional(),
})

/** The calls of one account at its host. They reject with `HttpFailure`s that the user can be told of. */
export class HostClient {
  constructor(
    private readonly accounts: AccountBook,
    private readonly environment: Environment,
    private readonly pauses: HostPauses,
    readonly account: AccountRef,
  ) {}

  get name(): string {
    return this.account.provider === 'github' ? 'GitHub' : 'GitLab'
  }

  get userName(): string {
    return this.accounts.userNameOf(this.account) ?? ''
  }

  get #apis(): { rest: string; graphql: string } {
    const origin = originOf(this.account)
    if (this.account.provider === 'github') return { rest: 'https://api.github.com', graphql: 'https://api.github.com/graphql' }
    return { rest: `${origin}/api/v4`, graphql: `${origin}/api/graphql` }
  }

  /** `path`: below the API, or a whole address at the same host. */
  async ask(path: string, options: Options = {}): Promise<HostAnswer> {
    const key = `${instanceKey(this.account)} ${this.account.accountId}`
    const pause = this.pauses.get(key)
    if (pause && pause.until > Date.now()) throw new HostBusy(pause.host, pause.until)
    const token = await this.accounts.tokenOf(this.account)
    const url = path.startsWith('https://') || path.startsWith('http://') ? path : this.#apis.rest + path
    try {
      const authorization = `Bearer ${token}`
      return await askHost(this.environment, {
        largestAnswer,
        ...options,
        name: this.name,
        place: this.account.instance,
        url,
        authorization,
      })
    } catch (error) {
      if (error instanceof HostBusy) this.pauses.set(key, error)
      throw error
    }
  }

  async read<Schema extends z.ZodType>(path: string, schema: Schema, options?: Options): Promise<z.output<Schema>> {
    const answer = await this.ask(path, options)
    this.requireSuccess(answer)
    return this.#parse(schema, parseJson(String(answer.body)))
  }

  /** For what only some servers and plans have: another answer takes its place. */
  async readOr<Schema extends z.ZodType>(missing: z.output<Schema>, path: string, schema: Schema): Promise<z.output<Schema>> {
    const answer = await this.ask(path)
    if ([403, 404].includes(answer.status)) return missing
    this.requireSuccess(answer)
    return this.#parse(schema, parseJson(String(answer.body)))
  }

  /** Of a list that begins with the oldest: the first page, and as many of the last ones. */
  async readNewest<Item>(path: string, schema: z.ZodType<Item>, mostPages = 10): Promise<Item[]> {
    const readPage = async (page: number) => {
      const answer = await this.ask(`${path}?per_page=100&page=${page}`)
      this.requireSuccess(answer)
      return { items: this.#parse(z.array(schema), parseJson(String(answer.body))), headers: answer.headers }
    }
    const { items, headers } = await readPage(1)
    // GitLab counts no list of more than 10,000.
    const last = Number(headers.get('x-total-pages')) || (items.length < 100 ? 1 : 100)
    for (let page = Math.max(2, last - mostPages + 1); page <= last; page++) items.push(...(await readPage(page)).items)
    return items
  }

  /** All pages of a list, but no more than a person would look through. */
  async readAll<Item>(path: string, schema: z.ZodType<Item>, mostPages = 10): Promise<Item[]> {
    const items: Item[] = []
    for (let page = 1; page <= mostPages; page++) {
      const found = await this.read(`${path}${path.includes('?') ? '&' : '?'}per_page=100&page=${page}`, z.array(schema))
      items.push(...found)
      if (found.length < 100) break
    }
    return items
  }

  /** What can't be found, or may not be seen, is null in the answer. */
  async query<Schema extends z.ZodType>(query: string, variables: Record<string, unknown>, schema: Schema): Promise<z.output<Schema>> {
    return this.#parse(schema, (await this.#askGraph(query, variables)).data)
  }

  /**
   * For questions about a single repository, whose answer has that name. Where this account may not read it, such as before an
   * organisation has let this program in, it rejects with the host's own words: nothing there would look like an empty repository.
   */
  async queryRepository<Schema extends z.ZodType>(
    query: string,
    variables: Record<string, unknown>,
    schema: Schema,
  ): Promise<z.output<Schema>> {
    const { data, errors } = await this.#askGraph(query, variables)
    if (data.repository) return this.#parse(schema, data.repository)
    const reason = errors[0]?.message ?? 'it has no such repository for your account.'
    throw new HttpFailure(404, `${this.name}: ${reason}`, { code: errors[0]?.type === 'FORBIDDEN' ? 'REFUSED' : 'NOT_FOUND' })
  }

  async #askGraph(query: string, variables: Record<string, unknown>) {
    const answer = await this.ask(this.#apis.graphql, { json: { query, variables } })
    this.requireSuccess(answer)
    const { data, errors = [] } = this.#parse(graphqlAnswer, parseJson(String(answer.body)))
    if (errors.some(({ type }) => type === 'RATE_LIMITED')) throw this.#pause(answer)
    // What this account may not see is missing from the answer. Nothing else may pass for missing, and no change for done.
    const isChange = query.startsWith('mutation')
    const reason = errors.find(({ type }) => isChange || !['NOT_FOUND', 'FORBIDDEN'].includes(type ?? ''))
    if (reason) throw new HttpFailure(422, `${this.name}: ${reason.message}`, { code: 'REFUSED' })
    return { data: data ?? {}, errors }
  }

  #pause({ headers }: HostAnswer): HostBusy {
    const busy = new HostBusy(this.name, Number(headers.get('x-ratelimit-reset')) * 1000 || Date.now() + 60_000)
    this.pauses.set(`${instanceKey(this.account)} ${this.account.accountId}`, busy)
    return busy
  }

  requireSuccess({ status, body }: HostAnswer): void {
    if (status < 300) return
    const reason = describeRefusal(parseJson(String(body)))
    if (status === 401)
      throw new HttpFailure(409, `${this.name} takes the sign-in no more. Sign in again in the settings.`, {
        code: 'AUTHENTICATION_REQUIRED',
      })
    if (status === 404) throw new HttpFailure(404, `${this.name} has nothing like this for your account.`, { code: 'NOT_FOUND' })
    throw new HttpFailure(status === 403 ? 403 : 422, reason ? `${this.name}: ${reason}` : `${this.name} refused (${status}).`, {
      code: 'REFUSED',
    })
  }

  #parse<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
    const result = schema.safeParse(value)
    if (result.success) return result.data
    const field = result.error.issues[0]?.path.join('.')
    throw new HostAway(this.name, `${this.name} gave an answer that this program doesn’t understand${field ? ` (${field})` : ''}.`)
  }
}

/** The sentence in which a host says why. */
function describeRefusal(answer: unknown): string | undefined {
  const words = z.union([z.string(), z.array(z.string()).transform((all) => all.join(' '))])
  const schema = z.object({
    message: z
      .union([
        words,
        z.record(z.string(), words).transform((all) =>
          Object.entries(all)
            .map(([field, why]) => `${field} ${why}`)
            .join(', '),
        ),
      ])
      .optional(),
    error: words.optional(),
    errors: z
      .array(z.object({ message: z.string().optional() }))
      .catch([])
      .default([]),
  })
  const { data } = schema.safeParse(answer)
  return data && [data.message ?? data.error, ...data.errors.map(({ message }) => message)].filter(Boolean).join(' ')
}
