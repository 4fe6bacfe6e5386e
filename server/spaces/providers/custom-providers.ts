import { isIP } from 'node:net'
import type { CustomSpaceProvider } from '../../../src/contract/spaces'
import { isRecord } from '../../../src/lib/is-record'
import { parseUrl } from '../../../src/lib/parse-url'
import { recordAt, type Values } from '../../config/editing/differences'
import { readDocuments } from '../../config/editing/documents'
import { findTarget } from '../../config/places'
import { isPublicAddress } from '../../notifications/push-address'
import { outerVariables } from '../../processes/outer-variables'

/** `entry`: what OpenCode's configuration says of it. `key`: for the server alone. */
export type CustomProvider = CustomSpaceProvider & { entry: Values; key: string | undefined }

/** The services that the user has entered in OpenCode's configuration, or that the project's files name, with the addresses that count here. */
export async function readCustomProviders(projectDirectory: string): Promise<CustomProvider[]> {
  const { places } = await findTarget(projectDirectory)
  // OpenCode, too, goes by the others when one has an error.
  const documents = (
    await Promise.all(
      places.flatMap((place) => place.documents.map((path) => readDocuments([{ ...place, documents: [path] }]).catch(() => []))),
    )
  ).flat()
  const entries = new Map<string, { entry: Values; isOfProject: boolean }>()
  for (const { scope, config } of documents.toReversed()) {
    for (const [id, entry] of Object.entries(recordAt(config, 'providers'))) {
      if (!isRecord(entry)) continue
      const held = entries.get(id)
      entries.set(id, { entry: merge(held?.entry ?? {}, entry), isOfProject: scope === 'project' || held?.isOfProject === true })
    }
  }
  return [...entries].flatMap(([id, { entry, isOfProject }]) => {
    // Others only change what OpenCode knows of a provider.
    const hasOwnAddress = recordAt(entry, 'settings').baseURL !== undefined
    return hasOwnAddress ? [describe(id, entry, isOfProject)] : []
  })
}

function merge(one: Values, other: Values): Values {
  const pairs = Object.entries(other).map(([name, value]) => [name, isRecord(value) ? merge(recordAt(one, name), value) : value])
  return { ...one, ...Object.fromEntries(pairs) }
}

export const isLoopback = (host: string) => /^(localhost|.+\.localhost|127\.[\d.]+|::1)$/.test(host)
export const hostOf = (url: URL) => url.hostname.replace(/^\[|\]$/g, '')

function describe(id: string, entry: Values, isOfProject: boolean): CustomProvider {
  const { baseURL, apiKey, ...settings } = recordAt(entry, 'settings')
  const url = parseUrl(String(baseURL))
  const host = url ? hostOf(url) : ''
  const [listed] = Array.isArray(entry.env) ? entry.env : []
  const variable = /^\{env:(\w+)\}$/.exec(String(apiKey))?.[1] ?? (apiKey === undefined && typeof listed === 'string' ? listed : null)
  const key = variable === null ? apiKey : outerVariables()[variable]
  const loopback = isLoopback(host)
  // Such references lead to this machine's files and variables.
  const namesOthers = /\{(env|file):/.test(JSON.stringify([{ ...entry, settings }, baseURL, variable === null && apiKey]))
  const isLocalPackage = /^(aisdk:)?(file:|[./~\\]|[a-z]:\\)/i.test(String(entry.package ?? ''))
  // Nobody but the user opens the way into their own network.
  const isInside = loopback || (isIP(host) !== 0 && !isPublicAddress(host))
  const isSupported =
    /^https?:$/.test(url?.protocol ?? '') &&
    !namesOthers &&
    !isLocalPackage &&
    !(isInside && isOfProject) &&
    !(loopback && url?.protocol === 'https:')
  return {
    id,
    isOfProject,
    variable,
    loopback,
    entry,
    name: typeof entry.name === 'string' && entry.name.trim() ? entry.name : id,
    address: String(baseURL),
    key: typeof key === 'string' && key !== '' ? key : undefined,
    hasKey: typeof key === 'string' && key !== '',
    blocked: isSupported ? null : 'unsupported',
  }
}
