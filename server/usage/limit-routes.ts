import { join } from 'node:path'
import { z } from 'zod'
import { limitAccess, type LimitFailure, type limitProviders, type ProviderLimits } from '../../src/contract/usage'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { readAtMost } from '../http/read-at-most'
import type { Room, Services } from '../services'
import { JsonFile, openWhenAsked } from '../storage/json-file'
import { type Access, type LimitService, limitServices } from './limit-services'
import { canReadSignIn, readSignIn } from './program-sign-ins'

const accessFile = z.record(z.string(), limitAccess)

/** Several windows may show the same limits. */
const freshTime = 60_000
const longestWait = 15_000
const largestAnswer = 1024 * 1024

/** How much of their limits the providers leave the user. Each is asked only when somebody looks, and with nothing but its own key. */
export const limitsRoom: Room = ({ http }, services) => {
  const offered = limitServices.filter((service) => service.access === 'key' || canReadSignIn(service.program))
  const answers = new Map<string, { at: number; answer: Promise<ProviderLimits> }>()
  // This file is for its owner's eyes only, like all files there.
  const openFile = openWhenAsked(() =>
    JsonFile.open(join(services.environment.dataDirectory, 'provider-access.json'), {}, accessFile.parse),
  )

  function find(id: string): LimitService {
    const service = offered.find((candidate) => candidate.id === id)
    if (!service) throw new HttpFailure(404, 'The limits of this provider can’t be read.')
    return service
  }

  async function listProviders(): Promise<Response> {
    const { value: saved } = await openFile()
    const providers = offered.map((service) => {
      const { id, name, access } = service
      if (access === 'sign-in') return { id, name, access, source: id in saved ? ('sign-in' as const) : null, place: service.program }
      const source = id in saved ? ('saved' as const) : findVariable(services, service.variable) ? ('environment' as const) : null
      return { id, name, access, source, place: service.variable }
    })
    return answerJson({ providers } satisfies z.output<typeof limitProviders>)
  }

  async function findAccess(service: LimitService): Promise<Access | 'missing' | 'expired' | 'signed-out'> {
    const saved = (await openFile()).value[service.id]
    if (service.access === 'sign-in') return saved ? readSignIn(service.program) : 'missing'
    const token = saved && 'key' in saved ? saved.key : findVariable(services, service.variable)
    return token ? { token } : 'missing'
  }

  async function readLimits(service: LimitService): Promise<ProviderLimits> {
    const access = await findAccess(service)
    if (access === 'missing') return { state: 'missing' }
    const result = typeof access === 'string' ? access : await askProvider(service, access, services.environment.limitServiceUrl)
    const fetchedAt = Date.now()
    return typeof result === 'string' ? { state: 'failed', reason: result, fetchedAt } : { state: 'read', ...result, fetchedAt }
  }

  http.get('/api/quota', listProviders)

  http.get('/api/quota/:provider', async ({ req }) => {
    const service = find(req.param('provider'))
    const held = answers.get(service.id)
    if (held && req.query('fresh') !== 'true' && Date.now() - held.at < freshTime) return answerJson(await held.answer)
    const answer = readLimits(service)
    answers.set(service.id, { at: Date.now(), answer })
    return answerJson(await answer)
  })

  http.put('/api/quota/:provider/access', async ({ req }) => {
    const { id, access } = find(req.param('provider'))
    const given = await readBody(req.raw, limitAccess)
    if ('key' in given !== (access === 'key')) throw new HttpFailure(400, 'This provider is asked in another way.')
    await (await openFile()).change((all) => ({ ...all, [id]: given }))
    answers.delete(id)
    return listProviders()
  })

  http.delete('/api/quota/:provider/access', async ({ req }) => {
    const { id } = find(req.param('provider'))
    await (await openFile()).change(({ [id]: _forgotten, ...others }) => others)
    answers.delete(id)
    return listProviders()
  })
}

function findVariable({ variables }: Services, name: string): string | undefined {
  return variables.read(null)[name]?.trim() || process.env[name]?.trim() || undefined
}

type Reading = ReturnType<LimitService['read']>

/** Nothing of a request may reach a log: it carries the key. */
async function askProvider(
  { access: kind, url, headers, read }: LimitService,
  access: Access,
  standIn: string | null,
): Promise<Reading | LimitFailure> {
  const address = standIn ? url.replace(/^https:\//, standIn) : url
  const sent = { accept: 'application/json', 'user-agent': 'morvalen', ...headers(access) }
  // Such a key was copied wrongly: no header can hold it.
  if (!Object.values(sent).every((value) => /^[\x20-\x7e]*$/.test(value))) return 'refused'
  let response: Response
  let body: Buffer
  try {
    response = await fetch(address, {
      headers: sent,
      // A key is not to follow to wherever an answer points.
      redirect: 'error',
      signal: AbortSignal.timeout(longestWait),
    })
    body = await readAtMost(response, largestAnswer)
  } catch {
    return 'unreachable'
  }
  if (response.status === 401 && kind === 'sign-in') return 'expired'
  // Some say "not found" to those without a plan.
  if ([401, 403, 404].includes(response.status)) return 'refused'
  if (response.status === 429) return 'busy'
  if (response.status >= 500) return 'unreachable'
  try {
    return response.ok ? read(JSON.parse(body.toString('utf8'))) : 'unknown-answer'
  } catch {
    return 'unknown-answer'
  }
}
