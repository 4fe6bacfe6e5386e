import { windowHeader } from '../../contract/window-header'
import { isRecord } from '../../lib/is-record'
import { pause } from '../../lib/pause'
import { randomId } from '../../lib/random-id'
import { readInstallId } from '../app-descriptor'
import { recordConnectionDebug } from '../connection-log'
import { callPhone } from '../phone-plugins'
import { operatingSystem } from '../platform'
import { joinServerPath } from '../server-address'
import type { HostKeeper } from './host-keeper'
import { endNotices } from './phone-farewells'
import { phoneDevice } from './this-device'

// A phone keeps its servers in the page's storage, and their tokens where the system keeps secrets.

const listKey = 'morvalen.servers'
/** Holds the id of the server that was used last: the next start begins with it. */
export const lastServerKey = 'morvalen.servers.last'
const longestAnswer = 5_000

type Entry = Record<string, unknown> & { id: string }

function readEntries(): Entry[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(listKey) ?? '[]')
    return Array.isArray(stored) ? stored.filter((entry): entry is Entry => isRecord(entry) && typeof entry.id === 'string') : []
  } catch {
    return []
  }
}

const tokenKey = (id: string) => `token.${id}`

/** Undefined: there is none, or the system keeps it to itself, as while the phone is locked. */
async function readToken(id: string): Promise<string | undefined> {
  const answer = await callPhone('SecureStorage', 'get', { key: tokenKey(id) }).catch(() => null)
  return isRecord(answer) && typeof answer.value === 'string' ? answer.value : undefined
}

async function withToken(entry: Entry): Promise<Entry> {
  const clientToken = await readToken(entry.id)
  return clientToken === undefined ? entry : { ...entry, clientToken }
}

/** Only what has changed is written. A server that seems to have no token keeps the one that the system keeps to itself. */
async function keepToken({ id, clientToken }: Entry): Promise<void> {
  if (typeof clientToken !== 'string' || clientToken === (await readToken(id))) return
  await callPhone('SecureStorage', 'set', { key: tokenKey(id), value: clientToken })
}

/** What can't be removed stays, and opens nothing without its server. */
async function forgetToken({ id }: Entry): Promise<void> {
  await callPhone('SecureStorage', 'remove', { key: tokenKey(id) }).catch((error: unknown) => console.warn('A token stays:', error))
}

/** The next start begins with it, and it stands first in lists. */
export function noteLastServer(id: string): void {
  localStorage.setItem(lastServerKey, id)
  const entries = readEntries().map((entry) => (entry.id === id ? { ...entry, usedAt: Date.now() } : entry))
  localStorage.setItem(listKey, JSON.stringify(entries))
}

type Answer = { status: number; data: unknown }

/** Null: nobody has answered. */
async function request(
  url: string,
  options: { method?: string; headers?: Record<string, string>; data?: object } = {},
): Promise<Answer | null> {
  const answer = await Promise.race([
    callPhone('CapacitorHttp', 'request', { url, method: 'GET', headers: {}, ...options }),
    pause(longestAnswer),
  ]).catch(() => null)
  return isRecord(answer) && typeof answer.status === 'number' ? { status: answer.status, data: answer.data } : null
}

const isFine = (answer: Answer | null): answer is Answer => answer !== null && answer.status >= 200 && answer.status < 300

export const phoneKeeper: HostKeeper = {
  async readHosts() {
    const hosts = await Promise.all(readEntries().map(withToken))
    return { hosts, defaultHostId: localStorage.getItem(lastServerKey), initialHostChoiceCompleted: true }
  },

  async writeHosts({ hosts }) {
    const entries = hosts as Entry[]
    const gone = await Promise.all(
      readEntries()
        .filter(({ id }) => !entries.some((entry) => entry.id === id))
        .map(withToken),
    )
    // A server without its token would be lost: the list changes once that is safe.
    await Promise.all(entries.map(keepToken))
    localStorage.setItem(listKey, JSON.stringify(entries.map(({ clientToken: _secret, ...entry }) => entry)))
    await Promise.all(gone.map(forgetToken))
    // Removed servers may be away: nobody waits for them.
    if (gone.length > 0) void endNotices(gone)
  },

  async probe({ url, clientToken, requestHeaders, expectedServerId }) {
    const startedAt = Date.now()
    const tell = (status: string) => ({ status, latencyMs: Date.now() - startedAt })
    const health = await request(joinServerPath(url, '/health'))
    if (!isFine(health)) return tell('unreachable')
    const serverId = isRecord(health.data) ? health.data.serverId : undefined
    if (typeof serverId !== 'string' || (expectedServerId && serverId !== expectedServerId)) return tell('wrong-service')
    const headers = { ...requestHeaders, [windowHeader]: '1', ...(clientToken && { Authorization: `Bearer ${clientToken}` }) }
    const session = await request(joinServerPath(url, '/auth/session'), { headers })
    if (session?.status === 401 || session?.status === 403) return tell('auth')
    return tell(isFine(session) ? 'ok' : 'unreachable')
  },

  async signIn({ url, password, trustDevice, requestHeaders }) {
    const challenge = randomId()
    const answer = await request(joinServerPath(url, '/auth/session'), {
      method: 'POST',
      headers: { ...requestHeaders, [windowHeader]: '1', 'Content-Type': 'application/json' },
      data: {
        password,
        trustDevice,
        issueClientToken: true,
        ...phoneDevice(),
        devicePlatform: operatingSystem(),
        dedupeKey: `mobile:${readInstallId()}`,
        challenge,
      },
    })
    recordConnectionDebug('password:done', { status: answer?.status ?? null })
    const { clientToken: token, proof } = isFine(answer) && isRecord(answer.data) ? answer.data : {}
    return { status: answer?.status, ...(typeof token === 'string' && { token, proof, challenge }) }
  },
}
