/*
 * Stores accounts in credentials.json and runs the sign-ins that create them. Keys and external
 * accounts are stored as soon as their input passes the checks. A browser sign-in or a command
 * instead begins an attempt, which the caller follows by its id until a timer, a code or the end
 * of a program completes it. Attempts live in memory and end with the process, while accounts stay
 * in the file. Each change to the accounts goes through `#save`, which writes the file first and
 * then publishes the events.
 */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { ConnectionCredentialInfo, FormAnswer, FormField, IntegrationAttemptStatus, IntegrationMethod } from '@opencode/client'
import { z } from 'zod'
import { JsonFile } from '../../storage/json-file'
import { ApiError } from '../http/errors'
import type { AgentLocation, Kernel } from '../kernel'
import { perKernel } from '../tools/per-kernel'
import { readConfigDocuments } from './config-documents'
import { isDenied } from './models'
import { deviceCode, scriptedIntegrations, signInCode, type Integration } from './scripted-integrations'

/**
 * The whole file has to pass this schema when it is opened. A new field should therefore be
 * optional, or files written without it no longer parse.
 */
const credentialSchema = z.object({
  id: z.string(),
  integrationID: z.string(),
  label: z.string(),
  method: z.enum(['key', 'oauth', 'external']),
  active: z.boolean(),
  created: z.number(),
  expires: z.number().optional(),
  key: z.string().optional(),
  answer: z.record(z.string(), z.union([z.string(), z.number(), z.boolean(), z.array(z.string())])).optional(),
})
type Credential = z.output<typeof credentialSchema>

type KeyInput = { key: string; label?: string; answer?: FormAnswer }

/**
 * An attempt leaves "pending" once, for "complete" or "failed". That it has expired is not stored:
 * `status` works it out from the time.
 */
type Attempt = {
  id: string
  integrationID: string
  label: string
  state: { status: 'pending' | 'complete' } | { status: 'failed'; message: string }
  time: { created: number; expires: number }
  /**
   * Milliseconds that the finished account stays valid, counted from completion. Without it the
   * account has no end.
   */
  lasts?: number
  needsCode: boolean
  /** How many questions about it get no answer, as over a bad connection. */
  lostAnswers?: number
  /**
   * Stops whatever would end the attempt later: the timer or the child process.
   */
  cancel(): void
}

/**
 * All four are milliseconds. This one limits how long an attempt stays open and also how long the
 * program of a command may run.
 */
const attemptLasts = 10 * 60 * 1000
const browserSignInTakes = 3000
const deviceSignInTakes = 7000
const shortVisit = 60 * 1000

/**
 * Attempts are held by the instance, so a sign-in has to be begun, followed and cancelled through
 * the same one.
 */
export const integrationsOf = perKernel((kernel) => new Integrations(kernel))

/** Accounts of providers and other services, and the ways to connect them. Secrets lie in a file only the user can read. */
class Integrations {
  readonly #kernel: Kernel
  /**
   * Attempts stay here after they end, so that `status` can still tell the outcome. Only `cancel`
   * takes one out.
   */
  readonly #attempts = new Map<string, Attempt>()
  /**
   * The promise is kept, not the file, so calls that arrive while it is being opened share one
   * object and one list.
   */
  #file: Promise<JsonFile<Credential[]>> | null = null

  constructor(kernel: Kernel) {
    this.#kernel = kernel
  }

  async list(location: AgentLocation) {
    const credentials = (await this.#credentials()).value
    // `filter` has already made a new array, so sorting does not disturb the stored order, which
    // `remove` relies on.
    return (await this.#known(location)).map((integration) => ({
      ...integration,
      connections: [
        // The one in use comes first.
        ...credentials
          .filter((credential) => credential.integrationID === integration.id)
          .sort((one, other) => Number(other.active) - Number(one.active))
          .map(describeCredential),
        ...environmentNames(integration).map((name) => ({ type: 'env' as const, name })),
      ],
    }))
  }

  /** Ids of the integrations that have an account. */
  async connected(): Promise<Set<string>> {
    const ids = (await this.#credentials()).value.map((credential) => credential.integrationID)
    // Variables are looked up for the scripted integrations alone, since there is no location here
    // whose configuration could be read. A configured provider counts once it has a stored
    // account.
    return new Set([...ids, ...scriptedIntegrations.filter((entry) => environmentNames(entry).length > 0).map((entry) => entry.id)])
  }

  async connectWithKey(location: AgentLocation, integrationID: string, input: KeyInput): Promise<void> {
    // This comes first, so an integration that is unknown, denied or without a key method is
    // refused before the key is looked at.
    const method = await this.#method(location, integrationID, (candidate) => candidate.type === 'key')
    if (input.key.trim() === '') throw invalid('The key is empty.', 'key')
    // A scripted refusal: a key such as "my-WRONG-key" fails here. One that contains "expired" is
    // stored and only shows up later, through `complaintOf`.
    if (/wrong/i.test(input.key))
      throw invalid(`Incorrect API key provided: ${input.key.trim()}. Keys are listed at https://example.com/keys.`, 'key')
    const answer = checkAnswer('form' in method ? method.form : undefined, input.answer)
    const label = input.label ?? 'API key'
    await this.#add({ integrationID, method: 'key', label, key: input.key.trim(), ...(answer ? { answer } : {}) })
  }

  /** What the provider has against the account that is in use. A key is only tried when it is needed. */
  async complaintOf(integrationID: string): Promise<string | null> {
    const used = (await this.#credentials()).value.find((credential) => credential.integrationID === integrationID && credential.active)
    // Without an active account, or with one that has no key, as after a browser sign-in, the text
    // is empty and there is no complaint.
    return /expired/i.test(used?.key ?? '') ? 'Error 401: this API key has expired.' : null
  }

  async connectExternally(location: AgentLocation, integrationID: string, methodID: string, given?: FormAnswer): Promise<void> {
    const method = await this.#method(location, integrationID, (candidate) => candidate.type === 'external' && candidate.id === methodID)
    const answer = checkAnswer('form' in method ? method.form : undefined, given)
    // The answer to a field `workspace` becomes the label: "team-a" gives "team-a", and no answer
    // gives "This machine".
    await this.#add({
      integrationID,
      method: 'external',
      label: String(answer?.workspace ?? 'This machine'),
      ...(answer ? { answer } : {}),
    })
  }

  /**
   * Returns at once, and the method's id picks the course. "account" waits for `enterCode`; the
   * others end by timer, "device" after 7 seconds and the rest after 3. "stranger" fails, and
   * "visit" gives an account that runs out a minute after completion.
   */
  async beginSignIn(location: AgentLocation, integrationID: string, methodID: string, label?: string) {
    await this.#method(location, integrationID, (candidate) => candidate.type === 'oauth' && candidate.id === methodID)
    const needsCode = methodID === 'account'
    const attempt = this.#begin(integrationID, label ?? 'Scripted account', needsCode)
    if (methodID === 'visit') attempt.lasts = shortVisit
    const isOnDevice = methodID === 'device'
    // The first question about the attempt throws and the second is answered, so a client has to
    // keep asking after one error.
    if (isOnDevice) attempt.lostAnswers = 1
    if (!needsCode) {
      const end = () => {
        if (methodID !== 'stranger') return void this.#complete(attempt)
        attempt.state = { status: 'failed', message: 'Your organisation does not allow this application.' }
      }
      const timer = setTimeout(end, isOnDevice ? deviceSignInTakes : browserSignInTakes)
      // Takes the place of the empty `cancel` from `#begin`. Otherwise the timer of a cancelled
      // attempt would still fire.
      attempt.cancel = () => clearTimeout(timer)
    }
    const task = needsCode ? `Enter the code ${signInCode}.` : 'It completes by itself in a few seconds.'
    return {
      attemptID: attempt.id,
      url: `https://example.com/${integrationID}/sign-in`,
      instructions: `This sign-in is scripted. ${isOnDevice ? `Another device would ask for the code ${deviceCode}. ` : ''}${task}`,
      mode: needsCode ? ('code' as const) : ('auto' as const),
      time: attempt.time,
    }
  }

  async enterCode(attemptID: string, code: string | undefined): Promise<void> {
    const attempt = this.#attempts.get(attemptID)
    // `status` is asked because the stored state alone would still say "pending" after the time
    // has run out.
    if (!attempt || this.status(attemptID).status !== 'pending') throw invalid('This sign-in is no longer open.', 'attemptID')
    if (!attempt.needsCode) throw invalid('This sign-in needs no code.', 'code')
    // A wrong code leaves the attempt pending, so it can be entered again until the attempt
    // expires.
    if (code?.trim() !== signInCode) throw invalid('This is not the right code.', 'code')
    await this.#complete(attempt)
  }

  async beginCommand(location: AgentLocation, integrationID: string, methodID: string, label?: string) {
    const method = await this.#method(location, integrationID, (candidate) => candidate.type === 'command' && candidate.id === methodID)
    // The method is already known to be a command; the condition only narrows the type.
    const [program, ...args] = method.type === 'command' ? method.command : []
    const attempt = this.#begin(integrationID, label ?? 'Account of a program', false)
    // `execFile` starts the program without a shell, so the arguments arrive as they are written.
    // A program that cannot be started, ends with another code than 0 or is killed at the timeout
    // arrives in the callback as an error.
    const child = execFile(program!, args, { timeout: attemptLasts }, (error) => {
      if (!error) void this.#complete(attempt)
      else if (attempt.state.status === 'pending') attempt.state = { status: 'failed', message: 'The program ended with an error.' }
    })
    attempt.cancel = () => child.kill()
    return { attemptID: attempt.id, time: attempt.time }
  }

  status(attemptID: string): IntegrationAttemptStatus {
    const attempt = this.#attempts.get(attemptID)
    // An id that was cancelled or never existed looks like an expired attempt, with both times 0.
    if (!attempt) return { status: 'expired', time: { created: 0, expires: 0 } }
    if (attempt.lostAnswers) {
      // Counted down before the throw, or the attempt would never answer.
      attempt.lostAnswers -= 1
      throw new ApiError('ServiceUnavailableError', 'The service did not answer.')
    }
    // Only a pending attempt can be late: one that completed in time still reads "complete" an
    // hour afterwards.
    const isLate = attempt.state.status === 'pending' && Date.now() > attempt.time.expires
    return isLate ? { status: 'expired', time: attempt.time } : { ...attempt.state, time: attempt.time }
  }

  cancel(attemptID: string): void {
    // Ending the timer or program is not all: once the attempt is off the map, `#complete` ignores
    // it even if its end was already on the way. An unknown id does nothing.
    this.#attempts.get(attemptID)?.cancel()
    this.#attempts.delete(attemptID)
  }

  async rename(credentialID: string, label: string): Promise<void> {
    await this.#change(credentialID, (credentials) =>
      credentials.map((credential) => (credential.id === credentialID ? { ...credential, label } : credential)),
    )
  }

  async activate(credentialID: string): Promise<void> {
    // Accounts of the same integration are switched together, which keeps one of them in use.
    // Those of other integrations stay as they are.
    await this.#change(credentialID, (credentials, chosen) =>
      credentials.map((credential) =>
        credential.integrationID === chosen.integrationID ? { ...credential, active: credential.id === credentialID } : credential,
      ),
    )
  }

  async remove(credentialID: string): Promise<void> {
    await this.#change(credentialID, (credentials, removed) => {
      const rest = credentials.filter((credential) => credential.id !== credentialID)
      // When the account in use goes, the last one in the list takes over, which is the one added
      // most recently. With A, B and C, where C is in use, removing C activates B; removing A
      // changes nothing else.
      const next = removed.active ? rest.findLast((credential) => credential.integrationID === removed.integrationID) : undefined
      return rest.map((credential) => (credential === next ? { ...credential, active: true } : credential))
    })
  }

  /** The scripted ones, and one for each provider of the configuration. */
  async #known(location: AgentLocation): Promise<Integration[]> {
    const documents = await readConfigDocuments(location)
    // A scripted integration wins over a configured provider with the same id. Among the
    // documents, the first to mention an id sets its name and variables.
    const known = new Map(scriptedIntegrations.map((integration) => [integration.id, integration]))
    for (const [id, { name, env }] of documents.flatMap((document) => Object.entries(document.providers ?? {}))) {
      if (known.has(id)) continue
      known.set(id, { id, name: name ?? id, methods: [{ type: 'key' }, ...(env?.length ? [{ type: 'env' as const, names: env }] : [])] })
    }
    // Denied ids go last, so a policy can hide scripted integrations too. `#method` searches this
    // list and thus refuses them.
    return [...known.values()].filter(({ id }) => !isDenied(id, documents))
  }

  async #method(
    location: AgentLocation,
    integrationID: string,
    isWanted: (method: IntegrationMethod) => boolean,
  ): Promise<IntegrationMethod> {
    const integration = (await this.#known(location)).find((candidate) => candidate.id === integrationID)
    const method = integration?.methods.find(isWanted)
    if (!method) throw invalid(`${integrationID} cannot be connected this way.`, 'integrationID')
    return method
  }

  #begin(integrationID: string, label: string, needsCode: boolean): Attempt {
    const created = Date.now()
    const attempt: Attempt = {
      id: `con_${randomUUID()}`,
      integrationID,
      label,
      needsCode,
      state: { status: 'pending' },
      time: { created, expires: created + attemptLasts },
      // Stays empty for a sign-in by code, where nothing runs in the background.
      cancel: () => {},
    }
    this.#attempts.set(attempt.id, attempt)
    return attempt
  }

  async #complete(attempt: Attempt): Promise<void> {
    // A cancelled attempt is gone from the list.
    if (!this.#attempts.has(attempt.id) || attempt.state.status !== 'pending') return
    const expires = attempt.lasts === undefined ? {} : { expires: Date.now() + attempt.lasts }
    await this.#add({ integrationID: attempt.integrationID, method: 'oauth', label: attempt.label, ...expires })
    // Set only after the account is saved, so a client that reads "complete" finds the account in
    // the list.
    attempt.state = { status: 'complete' }
  }

  /** The newest account is the one in use. */
  async #add(credential: Omit<Credential, 'id' | 'active' | 'created'>): Promise<void> {
    // Added at the end, while the other accounts of the integration are switched off in the same
    // change. `remove` depends on this order.
    const added = { ...credential, id: `cred_${randomUUID()}`, active: true, created: Date.now() }
    await this.#save(added, (credentials) => {
      return [
        ...credentials.map((other) => (other.integrationID === credential.integrationID ? { ...other, active: false } : other)),
        added,
      ]
    })
  }

  /** Without such a credential there is nothing to do: it was removed before. */
  async #change(credentialID: string, change: (credentials: Credential[], credential: Credential) => Credential[]): Promise<void> {
    const { value } = await this.#credentials()
    const credential = value.find((candidate) => candidate.id === credentialID)
    if (credential) await this.#save(credential, (credentials) => change(credentials, credential))
  }

  async #save({ id: credentialID, integrationID }: Credential, change: (credentials: Credential[]) => Credential[]): Promise<void> {
    const file = await this.#credentials()
    // A function, because it is asked before and after the change: `file.value` is replaced in
    // between.
    const inUse = () => file.value.find((credential) => credential.integrationID === integrationID && credential.active)?.id ?? null
    const before = inUse()
    file.value = change(file.value)
    // If saving fails, the error goes to the caller and none of the events below is published.
    await file.save()
    this.#kernel.publish('credential.updated', { integrationID, credentialID })
    // Renaming publishes no switch. Removing the only account publishes one with null as the
    // credential's id.
    if (inUse() !== before) this.#kernel.publish('credential.switched', { integrationID, credentialID: inUse() })
    // With an account come its models.
    this.#kernel.publish('provider.updated', {})
    this.#kernel.publish('model.updated', {})
  }

  #credentials(): Promise<JsonFile<Credential[]>> {
    const path = join(this.#kernel.dataDirectory, 'credentials.json')
    this.#file ??= JsonFile.open<Credential[]>(path, [], (raw) => z.array(credentialSchema).parse(raw))
    return this.#file
  }
}

/** What others may know of a credential. */
function describeCredential({ id, label, method, expires, integrationID }: Credential): ConnectionCredentialInfo {
  // The fields are picked one by one, so the key and the form's answers stay behind. A new field
  // of the credential is not shown until it is added here.
  const connection = { type: 'credential' as const, id, label, method }
  // An account that has run out stays in the list, marked as in need of a new sign-in.
  if (expires === undefined || Date.now() <= expires) return connection
  const url = `https://example.com/${integrationID}/sign-in`
  return { ...connection, status: { status: 'needs_auth', message: 'The sign-in has run out.', url } }
}

/** The variables of an integration that are set where the agent runs. */
function environmentNames(integration: Integration): string[] {
  // A variable that is set but empty counts as not set.
  return integration.methods.flatMap((method) => (method.type === 'env' ? method.names.filter((name) => process.env[name]) : []))
}

/** Only answers of the form's own fields are kept. Numbers may come as they were typed. */
function checkAnswer(fields: FormField[] | undefined, given: FormAnswer = {}): FormAnswer | undefined {
  const answer: FormAnswer = {}
  // The order of the fields matters: a condition looks at the answers accepted so far, so it can
  // only refer to an earlier field.
  for (const field of fields ?? []) {
    if (field.type === 'external') continue
    // Each condition must hold, and one about a field without an answer never does, whichever `op`
    // it has. With "eq" the values must be the same, with any other `op` they must differ. A field
    // that is not asked is dropped before `required` is checked.
    const isAsked = (field.when ?? []).every(({ key, op, value }) => key in answer && (answer[key] === value) === (op === 'eq'))
    if (!isAsked) continue
    const value = given[field.key]
    if (value === undefined || value === '') {
      if (field.required) throw invalid(`"${field.title ?? field.key}" is missing.`, field.key)
      continue
    }
    const isNumber = field.type === 'number' || field.type === 'integer'
    if (isNumber && !Number.isFinite(Number(value))) throw invalid(`"${field.title ?? field.key}" is not a number.`, field.key)
    // A typed "12" is stored as the number 12, while "abc" was refused above.
    answer[field.key] = isNumber ? Number(value) : value
  }
  // Undefined instead of an empty object, so that callers leave `answer` out of the credential.
  return Object.keys(answer).length > 0 ? answer : undefined
}

function invalid(message: string, field: string): ApiError {
  return new ApiError('InvalidRequestError', message, { field })
}
