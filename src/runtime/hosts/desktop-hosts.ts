import { z } from 'zod'
import { relayPublicKey } from '../../contract/devices'
import { oneAtATime } from '../../lib/in-turn'
import { isRecord } from '../../lib/is-record'
import { parseUrl } from '../../lib/parse-url'
import type { RelayDescriptor } from '../transport'
import { hasHostKeeper, hostKeeper } from './host-keeper'

// The servers that the desktop shell has saved besides its own.

export type DesktopHost = {
  /** "local" is the shell's own server, which isn't saved. */
  id: string
  label: string
  /** As people know it. */
  url: string
  /** Where it can be reached directly, if at all and elsewhere. */
  apiUrl?: string
  /** Further addresses of the same server, the best first. Only phones keep them, and only of a server whose id they know. */
  otherUrls?: string[]
  clientToken?: string
  requestHeaders?: Record<string, string>
  relay?: RelayDescriptor
  /** Who answered at the address when it was saved, for a server without a relay. In another network anybody may have that address. */
  serverId?: string
  /** Of before the server got a new identity, for windows that know it by that one. */
  formerServerId?: string
  sshForwarded?: true
  /** In milliseconds. Entries of earlier versions have none. */
  addedAt?: number
  /** The same. Only phones note it. */
  usedAt?: number
}

export type HostList = {
  hosts: DesktopHost[]
  /** "local", an id, or null: nothing was chosen. */
  defaultHostId: string | null
  /** The user has said with which server the application begins. */
  initialHostChoiceCompleted: boolean
  /** Of this computer's own server. Missing in client mode, in which there is none. */
  localOrigin?: string
}

const isSocketAddress = (text: string) => /^wss?:$/.test(parseUrl(text)?.protocol ?? '')

export const relayDescriptor = z.object({
  relayUrl: z.string().trim().refine(isSocketAddress),
  serverId: z.string().trim().min(1),
  hostEncPubJwk: relayPublicKey,
})

const headers = z.record(z.string().regex(/^[\w!#$%&'*+.^`|~-]+$/), z.string())

/** Null: it is none. What only adds to it is left out when it can't be read. */
export function parseDesktopHost(value: unknown): DesktopHost | null {
  if (!isRecord(value)) return null
  const read = (...names: string[]) =>
    names.map((name) => value[name]).find((text) => typeof text === 'string' && text.trim() !== '') as string | undefined
  const [id, label, url] = [read('id'), read('label'), read('url')]
  if (!id || !label || !url) return null
  const apiUrl = read('apiUrl', 'api_url')
  const clientToken = read('clientToken', 'client_token')
  const serverId = read('serverId', 'server_id')
  const formerServerId = read('formerServerId')
  const requestHeaders = headers.safeParse(value.requestHeaders).data
  const relay = relayDescriptor.safeParse(value.relay).data
  const otherUrls = z.array(z.string()).safeParse(value.otherUrls).data
  const { addedAt, usedAt } = value
  return {
    id,
    label,
    url,
    ...(apiUrl && { apiUrl }),
    ...(clientToken && { clientToken }),
    ...(requestHeaders && { requestHeaders }),
    ...(otherUrls && { otherUrls }),
    ...(relay && { relay }),
    ...(serverId && { serverId }),
    ...(formerServerId && { formerServerId }),
    ...(value.sshForwarded === true && { sshForwarded: true as const }),
    ...(typeof addedAt === 'number' && { addedAt }),
    ...(typeof usedAt === 'number' && { usedAt }),
  }
}

/** As the shell holds it: with the entries that this version of the application can't read. */
type StoredHosts = { entries: unknown[]; defaultHostId: string | null; initialHostChoiceCompleted: boolean; localOrigin?: string }

async function readStored(): Promise<StoredHosts> {
  const answer = await hostKeeper().readHosts()
  const stored = isRecord(answer) ? answer : {}
  const read = (...names: string[]) =>
    names.map((name) => stored[name]).find((text) => typeof text === 'string' && text !== '') as string | undefined
  const localOrigin = read('localOrigin', 'local_origin')
  return {
    entries: Array.isArray(stored.hosts) ? stored.hosts : [],
    defaultHostId: read('defaultHostId', 'default_host_id', 'defaultHostID') ?? null,
    initialHostChoiceCompleted: stored.initialHostChoiceCompleted === true || stored.initial_host_choice_completed === true,
    ...(localOrigin && { localOrigin }),
  }
}

/** In a browser there is only the page's own server. Rejects when the shell fails. */
export async function readDesktopHosts(): Promise<HostList> {
  if (!hasHostKeeper()) return { hosts: [], defaultHostId: 'local', initialHostChoiceCompleted: false }
  const { entries, ...rest } = await readStored()
  return { hosts: entries.flatMap((entry) => parseDesktopHost(entry) ?? []), ...rest }
}

// ---- changing

const inTurn = oneAtATime()
const idOf = (entry: unknown) => (isRecord(entry) ? entry.id : undefined)

/** From the list as it is by then: other windows save servers, too, and other versions know more about them. */
function change(update: (stored: StoredHosts) => Partial<StoredHosts> | null): Promise<void> {
  return inTurn(async () => {
    const stored = await readStored()
    const changed = update(stored)
    if (!changed) return
    const { entries, defaultHostId, initialHostChoiceCompleted } = { ...stored, ...changed }
    await hostKeeper().writeHosts({ hosts: entries, defaultHostId, initialHostChoiceCompleted })
  })
}

/** In place of the one with its id, or before all others. As all that follow, it rejects when the shell fails. */
export function saveDesktopHost(host: DesktopHost): Promise<void> {
  return change(({ entries }) => {
    const isKnown = entries.some((entry) => idOf(entry) === host.id)
    const added = { ...host, addedAt: host.addedAt ?? Date.now() }
    return { entries: isKnown ? entries.map((entry) => (idOf(entry) === host.id ? host : entry)) : [added, ...entries] }
  })
}

/** For another server, which takes the place of a former one in the list, and begins new windows if that did. */
export function replaceDesktopHost(formerId: string, host: DesktopHost): Promise<void> {
  return change(({ entries, defaultHostId }) => {
    const isKnown = entries.some((entry) => idOf(entry) === formerId)
    const added = { ...host, addedAt: Date.now() }
    return {
      entries: isKnown ? entries.map((entry) => (idOf(entry) === formerId ? added : entry)) : [added, ...entries],
      defaultHostId: defaultHostId === formerId ? host.id : defaultHostId,
    }
  })
}

/** Nothing happens when it is gone. */
export function updateDesktopHost(hostId: string, fields: Partial<Omit<DesktopHost, 'id'>>): Promise<void> {
  return change(({ entries }) => {
    const isKnown = entries.some((entry) => idOf(entry) === hostId)
    return isKnown ? { entries: entries.map((entry) => (idOf(entry) === hostId ? { ...(entry as object), ...fields } : entry)) } : null
  })
}

export function removeDesktopHost(hostId: string): Promise<void> {
  return change(({ entries, defaultHostId }) => ({
    entries: entries.filter((entry) => idOf(entry) !== hostId),
    // The next start must find somebody.
    defaultHostId: defaultHostId === hostId ? 'local' : defaultHostId,
  }))
}

/** Where the application begins. "local" is the shell's own server. */
export function chooseDefaultHost(defaultHostId: string): Promise<void> {
  return change(() => ({ defaultHostId, initialHostChoiceCompleted: true }))
}
