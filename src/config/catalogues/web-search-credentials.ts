/*
 * Works out how a search service can get its key, and stores or removes such keys through
 * OpenCode. `listWebSearchAccess` fetches the integrations and has `readWebSearchCredentialAccess`
 * judge them, which picks a way to connect and then looks at the existing connections. The
 * `connect` value found there is what `connectWebSearchCredential` later needs, and the ids of a
 * stored key are what `removeWebSearchCredentials` takes.
 */
import { opencodeClient } from '../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../runtime/opencode/errors'
import type { IntegrationField, IntegrationRecord, SignInMethod } from '../models/accounts/integrations'

// Search providers mostly want a key. OpenCode keeps it, and says which form it takes to give one.

export type WebSearchKeyField = {
  key: string
  label: string
  description: string | null
  placeholder: string | null
  required: boolean
  url: boolean
}

/**
 * `methodID` exists only for a form, as an external sign-in has to be named, while a key is given
 * by the integration's id alone.
 */
export type WebSearchConnect =
  | { kind: 'key'; fields: WebSearchKeyField[] }
  | { kind: 'form'; methodID: string; fields: WebSearchKeyField[] }

export type WebSearchCredentialAccess = {
  key:
    | { kind: 'unsupported' }
    | { kind: 'none' }
    /** The ids of the credentials. */
    | { kind: 'stored'; ids: string[] }
    /** The variable that holds it. */
    | { kind: 'env'; name: string }
  /** Every variable that OpenCode would take a key from. */
  envNames: string[]
  /** Null: a key can't be given here. */
  connect: WebSearchConnect | null
}

export type NamedProvider = { id: string; name: string }
type Directory = string | null

// ---- reading

export function readWebSearchCredentialAccess(integration: IntegrationRecord | undefined): WebSearchCredentialAccess {
  // A provider without an integration is read as one with no methods, which gives 'unsupported'
  // and no variables.
  const { methods = [], connections = [] } = integration ?? {}
  const envNames = methods.flatMap((method) => (method.type === 'env' ? method.names : []))
  const connect = pickWebSearchConnectMethod(methods)
  // Comes before the connections are looked at: without a way to connect, even a stored credential
  // is reported as 'unsupported'.
  if (!connect) return { key: { kind: 'unsupported' }, envNames, connect }
  // A stored credential wins over a variable, whatever their order in `connections`.
  const ids = connections.flatMap((connection) => (connection.type === 'credential' ? connection.id : []))
  if (ids.length > 0) return { key: { kind: 'stored', ids }, envNames, connect }
  const variable = connections.find((connection) => connection.type === 'env')
  return { key: variable ? { kind: 'env', name: variable.name } : { kind: 'none' }, envNames, connect }
}

/** A key is simpler than anything else. */
function pickWebSearchConnectMethod(methods: IntegrationRecord['methods']): WebSearchConnect | null {
  // All key methods are tried before any form, so the order of `methods` matters only within one
  // type. A key without a form gives [], which counts as found.
  for (const method of methods) {
    const fields = method.type === 'key' ? readWebSearchKeyForm(method.form ?? []) : null
    if (fields) return { kind: 'key', fields }
  }
  for (const method of methods) {
    const fields = method.type === 'external' && method.form ? readWebSearchKeyForm(method.form) : null
    // Unlike a key, a form without visible fields is passed over, since there would be nothing to
    // fill in.
    if (fields?.length) return { kind: 'form', methodID: (method as SignInMethod).id, fields }
  }
  return null
}

/** Null: the page can't show such a form, it has only plain text fields. */
export function readWebSearchKeyForm(fields: readonly IntegrationField[]): WebSearchKeyField[] | null {
  // Fields with options or conditions are left out here, and a single one left out makes the whole
  // form null. Two fields, one of them a number, give one text and so null.
  const texts = fields.flatMap((field) => (field.type === 'string' && !field.options && !field.when?.length ? field : []))
  if (texts.length < fields.length) return null
  // Hidden fields go only after the count, so a hidden text field doesn't rule the form out, but a
  // hidden number does.
  return texts
    .filter(({ hidden }) => !hidden)
    .map(({ key, title, description, placeholder, required, format }) => ({
      key,
      label: title || key,
      description: description ?? null,
      placeholder: placeholder ?? null,
      required: required === true,
      url: format === 'uri',
    }))
}

function isWebSearchIntegration({ metadata }: IntegrationRecord): boolean {
  return metadata?.websearch === true
}

export async function listWebSearchProviders(directory: Directory): Promise<NamedProvider[]> {
  const client = opencodeClient.clientFor(directory)
  const { data } = await runOpenCodeOperation('websearch.providers', () => client.websearch.providers())
  return data.map(({ id, name }) => ({ id, name }))
}

/** `connectable`: services that search once they have a key. */
export async function listWebSearchAccess(directory: Directory, providerIds: readonly string[]) {
  const client = opencodeClient.clientFor(directory)
  const { data } = await runOpenCodeOperation('integration.list', () => client.integration.list())
  const integrations: readonly IntegrationRecord[] = data
  // Services already among `providerIds` are left out, so no id is listed twice. An empty name is
  // replaced by the id before sorting, so the order fits what is shown.
  const connectable: NamedProvider[] = integrations
    .filter((integration) => isWebSearchIntegration(integration) && !providerIds.includes(integration.id))
    .map(({ id, name }) => ({ id, name: name || id }))
    .sort((one, other) => one.name.localeCompare(other.name, undefined, { sensitivity: 'base' }))
  const access = Object.fromEntries(
    [...providerIds, ...connectable.map(({ id }) => id)].map((id) => {
      return [id, readWebSearchCredentialAccess(integrations.find((integration) => integration.id === id))]
    }),
  )
  return { access, connectable }
}

// ---- changing

export type WebSearchKeyInput = { key: string; answer: Record<string, string> }

export async function connectWebSearchCredential(
  directory: Directory,
  integrationID: string,
  connect: WebSearchConnect,
  { key, answer: given }: WebSearchKeyInput,
): Promise<void> {
  // An empty answer is sent as undefined, as for a plain key without further fields.
  const answer = Object.keys(given).length > 0 ? given : undefined
  const calls = opencodeClient.clientFor(directory).integration.connect
  if (connect.kind === 'key') return runOpenCodeOperation('integration.connect.key', () => calls.key({ integrationID, key, answer }))
  const { methodID } = connect
  // The typed `key` is not passed on here; a form carries everything in `answer`.
  return runOpenCodeOperation('integration.connect.external', () => calls.external({ integrationID, methodID, answer }))
}

export async function removeWebSearchCredentials(ids: readonly string[]): Promise<void> {
  // One after another: when a removal fails, the earlier ones are done and the later ones are not
  // tried.
  for (const credentialID of ids) {
    await runOpenCodeOperation('credential.remove', () => opencodeClient.getSdkClient().credential.remove({ credentialID }))
  }
}
