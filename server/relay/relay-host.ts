import { createPrivateKey, sign } from 'node:crypto'
import { WebSocket } from 'ws'
import type { ConnectionCandidate } from '../../src/contract/devices'
import { relayCloseCodes, relayNotice, relayProtocolVersion, type RelayRegistration, type RelayStatus } from '../../src/contract/relay'
import { parseJson } from '../../src/lib/parse-json'
import type { ServerIdentity } from '../access/server-identity'
import type { Log } from '../log'
import { HostChannel, type Server } from './host-channel'
import type { RelayKeys } from './relay-keys'

const firstDelay = 1_000
const longestDelay = 30_000
/** The relay asks for a sign of life twice as often. */
const longestSilence = 75_000
const longestOpening = 10_000
/** An honest relay lets in fewer. */
const mostChannels = 64
/** From here on strangers make room for the user's devices. However long somebody types a password, they are not in the way before. */
const fewPlacesLeft = 24
/** Or so many of them from one place: others who have just come would have to make room before they can say who they are. */
const mostStrangersOfOneSource = 12

type RelayHostOptions = {
  relayUrl: string
  identity: ServerIdentity
  keys: RelayKeys
  server: Server
  log: Log
}

/** Keeps this server reachable through the relay, and serves the devices that come that way. */
export class RelayHost {
  #control: WebSocket | null = null
  #isRegistered = false
  #hasConflict = false
  #failures = 0
  #retry: ReturnType<typeof setTimeout> | undefined
  #silence: ReturnType<typeof setTimeout> | undefined
  #isClosed = false
  readonly #channels = new Set<HostChannel>()

  constructor(private readonly options: RelayHostOptions) {
    this.#connect()
  }

  status(): RelayStatus {
    return { identityConflict: this.#hasConflict }
  }

  /** How devices find this server through the relay, while they can. */
  routes(): ConnectionCandidate[] {
    const { relayUrl, identity, keys } = this.options
    return this.#isRegistered ? [{ type: 'relay', relayUrl, serverId: identity.serverId, hostEncPubJwk: keys.publicKey }] : []
  }

  /** With new keys. Whoever knows the old ones finds nobody any more. */
  async resetIdentity(): Promise<void> {
    const { identity, keys } = this.options
    this.#disconnect()
    await identity.renew()
    await keys.renew()
    this.#hasConflict = false
    this.#failures = 0
    this.#connect()
  }

  close(): void {
    this.#isClosed = true
    this.#disconnect()
  }

  #disconnect(): void {
    clearTimeout(this.#retry)
    clearTimeout(this.#silence)
    this.#isRegistered = false
    const control = this.#control
    this.#control = null
    control?.close(1001)
    for (const channel of [...this.#channels]) channel.end()
  }

  #open(channel?: string): WebSocket {
    const address = new URL(this.options.relayUrl)
    const query = { v: String(relayProtocolVersion), role: 'host', serverId: this.options.identity.serverId, ...(channel && { channel }) }
    for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value)
    return new WebSocket(address, { handshakeTimeout: longestOpening, perMessageDeflate: false })
  }

  // ---- the connection on which the relay names devices

  #connect(): void {
    if (this.#isClosed) return
    const control = this.#open()
    this.#control = control
    const noteLife = () => {
      clearTimeout(this.#silence)
      this.#silence = setTimeout(() => control.terminate(), longestSilence)
    }
    control.on('open', noteLife)
    control.on('ping', noteLife)
    control.on('message', (data) => {
      if (control === this.#control) this.#receive(control, String(data))
    })
    // A close follows.
    control.on('error', () => {})
    control.on('close', (code) => {
      if (control === this.#control) this.#noteLoss(code)
    })
  }

  #receive(control: WebSocket, text: string): void {
    const notice = readNotice(text)
    if (notice?.t === 'challenge') control.send(JSON.stringify(this.#register(notice.nonce)))
    else if (notice?.t === 'registered') {
      this.#isRegistered = true
      this.#hasConflict = false
      if (this.#failures > 1) this.options.log.info('relay', 'The relay is connected again.')
      this.#failures = 0
    } else if (notice?.t === 'client') this.#serve(notice)
  }

  #register(nonce: string): RelayRegistration {
    const { serverId, key } = this.options.identity
    const { x, y } = key
    const signingKey = createPrivateKey({ key, format: 'jwk' })
    const signature = sign('sha256', Buffer.from(nonce), { key: signingKey, dsaEncoding: 'ieee-p1363' }).toString('base64url')
    return { t: 'register', serverId, pubJwk: { kty: 'EC', crv: 'P-256', x, y }, signature }
  }

  #noteLoss(code: number): void {
    clearTimeout(this.#silence)
    this.#isRegistered = false
    this.#hasConflict = code === relayCloseCodes.identityInUse
    // After a first one it is mostly back a moment later.
    if (this.#failures === 1) {
      const reason = this.#hasConflict
        ? 'Another server with the same identity is connected to the relay.'
        : `The relay can not be reached (${code}).`
      this.options.log.warn('relay', reason)
    }
    this.#failures += 1
    this.#retry = setTimeout(() => this.#connect(), Math.min(longestDelay, firstDelay * 2 ** Math.min(this.#failures - 1, 10)))
  }

  // ---- devices

  #serve({ channel: name, source }: { channel: string; source?: string }): void {
    const { keys, server } = this.options
    this.#makeRoom(source)
    if (this.#channels.size >= mostChannels) return
    const channel: HostChannel = new HostChannel(
      this.#open(name),
      keys,
      server,
      source,
      () => this.#channels.delete(channel),
      // A relay without a free place names no further device.
      () => this.#makeRoom(),
    )
    this.#channels.add(channel)
  }

  #makeRoom(source?: string): void {
    const strangers = [...this.#channels].filter(({ isOfStranger }) => isOfStranger)
    const neighbors = strangers.filter((stranger) => source !== undefined && stranger.source === source)
    if (neighbors.length >= mostStrangersOfOneSource) neighbors[0]!.end()
    else if (this.#channels.size >= fewPlacesLeft) strangers[0]?.end()
  }
}

function readNotice(text: string) {
  return relayNotice.safeParse(parseJson(text)).data
}
