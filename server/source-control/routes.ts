import type { Hono } from 'hono'
import {
  accountRefSchema,
  deviceQuestionSchema,
  instanceSchema,
  tokenSignInSchema,
  useCliSchema,
  type AuthStatus,
  type DeviceResult,
  type DeviceSignIn,
  type SourceControlInstance,
} from '../../src/contract/source-control'
import { readPath, writePath } from '../files/paths'
import { requireCheckout } from '../git/checkout'
import { findReadableFolder } from '../git/readable-folder'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import type { AccountBook } from './accounts'
import type { BindingBook } from './bindings'
import { DeviceSignIns } from './device-sign-ins'
import { requireInstance } from './host-api'
import { enterTrackerCalls } from './trackers/routes'

const path = '/api/source-control'

/** Accounts at GitHub and GitLab, which of them a repository works with, and its issues and pull requests. */
export const sourceControlRoom: Room<'accounts' | 'bindings'> = ({ http }, services) => {
  const { accounts, bindings } = services
  enterAccountCalls(http, accounts, bindings)
  enterTrackerCalls(http, services)
  // What is bound is changed with the identity of a repository.
  http.get(`${path}/binding`, async ({ req }) => {
    return answerJson(
      await bindings.read(await requireCheckout(await findReadableFolder(services, req.raw, readPath(requestDirectory(req.raw))))),
    )
  })
}

function enterAccountCalls(http: Hono, accounts: AccountBook, bindings: BindingBook): void {
  const signIns = new DeviceSignIns(accounts)

  function describe(instance: SourceControlInstance, problem: string | null = null): AuthStatus {
    const listed = accounts.list(instance).map((account) => {
      return { ...account, repositories: bindings.repositoriesOf({ ...instance, accountId: account.id }).map(writePath) }
    })
    const methods: AuthStatus['methods'] = accounts.apiOf(instance).hasDeviceSignIn ? ['device', 'token'] : ['token']
    return {
      ...instance,
      isUnreachable: problem !== null,
      ...(problem && { problem }),
      cli: accounts.cliOf(instance),
      accounts: listed,
      methods,
    }
  }
  const answerStatus = (instance: SourceControlInstance) => answerJson(describe(instance))

  http.get(`${path}/hosts`, () => answerJson({ hosts: accounts.instances().map((instance) => describe(instance)) }))

  http.get(`${path}/auth/status`, async ({ req }) => {
    const named = instanceSchema.safeParse({ provider: req.query('provider'), instance: req.query('instance') })
    if (!named.success) throw new HttpFailure(400, 'This call has to name a host.')
    const instance = requireInstance(named.data)
    return answerJson(describe(instance, await accounts.check(instance)))
  })

  http.post(`${path}/auth/token`, async ({ req }) => {
    const { token, ...named } = await readBody(req.raw, tokenSignInSchema)
    const instance = requireInstance(named)
    // No header could carry others.
    const user = /^[\x21-\x7e]+$/.test(token) ? await accounts.apiOf(instance).readUser(token) : null
    if (!user) throw new HttpFailure(400, `${accounts.apiOf(instance).name} doesn’t accept this token.`, { code: 'INVALID_TOKEN' })
    await accounts.add(instance, { token }, user)
    return answerStatus(instance)
  })

  http.post(`${path}/auth/cli`, async ({ req }) => {
    const { isUsed, ...named } = await readBody(req.raw, useCliSchema)
    const instance = requireInstance(named)
    await accounts.useCli(instance, isUsed)
    return answerStatus(instance)
  })

  http.post(`${path}/auth/start`, async ({ req }) => {
    return answerJson((await signIns.start(requireInstance(await readBody(req.raw, instanceSchema)))) satisfies DeviceSignIn)
  })
  http.post(`${path}/auth/complete`, async ({ req }) => {
    const { flowId, ...named } = await readBody(req.raw, deviceQuestionSchema)
    return answerJson((await signIns.complete(requireInstance(named), flowId)) satisfies DeviceResult)
  })

  http.post(`${path}/auth/activate`, async ({ req }) => {
    const { accountId, ...named } = await readBody(req.raw, accountRefSchema)
    const instance = requireInstance(named)
    await accounts.activate({ ...instance, accountId })
    return answerStatus(instance)
  })
  http.delete(`${path}/auth`, async ({ req }) => {
    const { accountId, ...named } = await readBody(req.raw, accountRefSchema)
    const instance = requireInstance(named)
    await accounts.remove({ ...instance, accountId })
    return answerStatus(instance)
  })
}
