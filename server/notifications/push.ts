import { createECDH, createHash } from 'node:crypto'
import { request as requestPlainly } from 'node:http'
import { request as requestSafely } from 'node:https'
import { join } from 'node:path'
import type { RequestDetails } from 'web-push'
import { z } from 'zod'
import { wordNotice } from '../../src/contract/notifications'
import type { ServerEvents } from '../../src/contract/opencode'
import {
  type PhoneRegistration,
  type PushActivity,
  type PushPayload,
  pushSubscription,
  type PushSubscriptionRecord,
} from '../../src/contract/push'
import type { Locale } from '../../src/lib/locales'
import type { Authority, Holder } from '../access/caller'
import type { ServerIdentity } from '../access/server-identity'
import type { Log } from '../log'
import { JsonFile } from '../storage/json-file'
import { writeIn } from '../texts'
import { createAttention } from './attention'
import { openPhones } from './phones'
import { isPushEndpoint, lookupPublic } from './push-address'

type Notice = ServerEvents['morvalen:notification']

const keyPair = z.object({ publicKey: z.string(), privateKey: z.string() })

/** With whose right it was made: notices hold the questions of the agent. */
const heldSubscription = pushSubscription.extend({
  holder: z.object({ kind: z.enum(['local', 'session', 'client']), id: z.string() }).default({ kind: 'local', id: '' }),
})
type HeldSubscription = PushSubscriptionRecord & { holder: Holder }

const mostSubscriptions = 100
/** In seconds. A push service drops a notice that it could not deliver in this time. */
const lifetime = 12 * 3600
const patience = 20_000
/** A message has room for 4 KB. */
const longest = { title: 200, body: 600 }

type Options = {
  dataDirectory: string
  pushServiceUrl: string | null
  phonePushUrl: string | null
  identity: Pick<ServerIdentity, 'serverId'>
  log: Log
  authority: Pick<Authority, 'isValid'>
}

/** Notices for browsers that have no window open. */
export type Push = {
  publicKey: string
  /** Whether notices may be sent to this address. */
  allows(endpoint: string): boolean
  /** Lasts as long as the right of whoever asks for it. */
  subscribe(subscription: PushSubscriptionRecord, holder: Holder): Promise<void>
  unsubscribe(endpoint: string): Promise<void>
  /** Applications on phones, which their token names. */
  phones: {
    areReachable: boolean
    register(phone: PhoneRegistration, holder: Holder): Promise<void>
    remove(token: string): Promise<void>
  }
  /** False when there is no subscription of this device, or none that still holds. */
  noteActivity(activity: PushActivity): boolean
  send(notice: ServerEvents['morvalen:notification']): void
}

/** Sends notices to the browsers and phones that asked for them and have no window in sight. */
export async function openPush({ dataDirectory, pushServiceUrl, phonePushUrl, identity, log, authority }: Options): Promise<Push> {
  const keys = await openKeys(dataDirectory)
  const file = await JsonFile.open<HeldSubscription[]>(join(dataDirectory, 'push-subscriptions.json'), [], (raw) =>
    z.array(heldSubscription).parse(raw),
  )
  const phones = await openPhones({ dataDirectory, phonePushUrl, identity })
  const attention = createAttention()
  const isKnown = (installId: string) =>
    [...file.value, ...phones.list()].some((one) => one.installId === installId && authority.isValid(one.holder))

  const remove = (endpoint: string) =>
    file.change((all) => (all.some((one) => one.endpoint === endpoint) ? all.filter((one) => one.endpoint !== endpoint) : all))

  async function sendTo(subscription: HeldSubscription, notice: Notice, topic: string | undefined): Promise<void> {
    if (!authority.isValid(subscription.holder)) return remove(subscription.endpoint)
    // Loaded late: this library has sixty files, which would take a sixth of the server's start.
    const { generateRequestDetails } = await import('web-push')
    const payload = JSON.stringify(await describe(notice, subscription.locale))
    const details = generateRequestDetails(subscription, payload, {
      vapidDetails: { subject: subjectOf(subscription), ...keys },
      TTL: lifetime,
      urgency: 'high',
      topic,
    })
    const status = await post(details, pushServiceUrl)
    if (status === 404 || status === 410) await remove(subscription.endpoint)
    else if (status >= 300) throw new Error(`The push service answered ${status}`)
  }

  return {
    publicKey: keys.publicKey,
    allows: (endpoint) => isPushEndpoint(endpoint, pushServiceUrl),
    subscribe: (subscription, { kind, id }) =>
      file.change((all) => {
        const others = all.filter(({ endpoint, installId }) => endpoint !== subscription.endpoint && installId !== subscription.installId)
        return [...others, { ...subscription, holder: { kind, id } }].slice(-mostSubscriptions)
      }),
    unsubscribe: remove,
    phones,
    noteActivity({ installId, active, at }) {
      if (!isKnown(installId)) {
        attention.forget(installId)
        return false
      }
      attention.note(installId, active, at)
      return true
    },
    send(notice) {
      const topic = notice.tag && createHash('sha256').update(notice.tag).digest('base64url').slice(0, 32)
      for (const subscription of file.value) {
        // The address itself is a secret: whoever knows it can write to this browser.
        const service = new URL(subscription.endpoint).host
        attention.tellWhenAway(subscription.installId, () => {
          sendTo(subscription, notice, topic).catch((error) => log.warn('notifications', `A notice could not be sent by ${service}`, error))
        })
      }
      for (const phone of phones.list()) {
        attention.tellWhenAway(phone.installId, () => {
          const send = async () => phones.send(phone, await describe(notice, phone.locale))
          const sending = authority.isValid(phone.holder) ? send() : phones.remove(phone.token)
          sending.catch((error) => log.warn('notifications', 'A notice could not be sent to a phone', error))
        })
      }
    },
  }
}

async function openKeys(dataDirectory: string): Promise<z.output<typeof keyPair>> {
  const file = await JsonFile.open<z.output<typeof keyPair> | null>(join(dataDirectory, 'push-keys.json'), null, (raw) =>
    keyPair.parse(raw),
  )
  if (file.value) return file.value
  // Kept for good: subscriptions hold for this pair alone.
  const pair = createECDH('prime256v1')
  pair.generateKeys()
  const privateKey = Buffer.alloc(32)
  // Without the zeros it may begin with.
  const shortKey = pair.getPrivateKey()
  shortKey.copy(privateKey, 32 - shortKey.length)
  const keys = { publicKey: pair.getPublicKey('base64url'), privateKey: privateKey.toString('base64url') }
  file.value = keys
  await file.save()
  return keys
}

const restartWords = wordNotice({ key: 'server.notice.opencodeRestarted' }, { key: 'server.notice.agentStopped' })

/** What a window would show. */
async function describe({ kind, tag, sessionId, ...notice }: Notice, locale: Locale): Promise<PushPayload> {
  const { title, body, texts } = kind === 'opencode-restart-interrupted' ? restartWords : notice
  const [ownTitle, ownBody] = texts ? await Promise.all([writeIn(locale, texts.title), writeIn(locale, texts.body)]) : [title, body]
  return {
    title: ownTitle?.slice(0, longest.title),
    body: ownBody?.slice(0, longest.body),
    tag: tag ?? (kind === 'opencode-restart-interrupted' ? kind : undefined),
    data: { sessionId },
  }
}

/** Push services want to know whom to ask when something is wrong with the messages. */
function subjectOf({ origin }: PushSubscriptionRecord): string {
  return origin.startsWith('https://') && !origin.includes('localhost') ? origin : 'mailto:morvalen@example.org'
}

/** Answers the status. Redirections are not followed. */
function post({ endpoint, headers, body }: RequestDetails, ownService: string | null): Promise<number> {
  const url = new URL(endpoint)
  if (!isPushEndpoint(endpoint, ownService)) return Promise.reject(new Error('This is no address of a push service'))
  const isOwn = ownService !== null && url.origin === new URL(ownService).origin
  const request = url.protocol === 'https:' ? requestSafely : requestPlainly
  return new Promise((resolve, reject) => {
    const options = { method: 'POST', headers, signal: AbortSignal.timeout(patience), ...(!isOwn && { lookup: lookupPublic }) }
    request(url, options, (response) => {
      response.resume()
      resolve(response.statusCode ?? 0)
    })
      .on('error', reject)
      .end(body)
  })
}
