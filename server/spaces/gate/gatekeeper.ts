import { isIP } from 'node:net'
import type { NetworkJournal, SpaceNetwork } from '../../../src/contract/spaces'
import { isPublicAddress } from '../../notifications/push-address'

const mostRecords = 500
const mostConnections = 256
const webPorts = [80, 443]
/** Mail from an unknown machine is mostly somebody else's. */
const mailPort = 25

/**
 * A single service that the user has given to a space. `name`: as it is called there. One that the user has entered themselves may lie
 * in their own network.
 */
export type Service = { name: string; port: number; host: string; isOfUser: boolean }

/** Decides what a space may reach on the internet, and keeps a record of what it may not. */
export class Gatekeeper {
  #connections = 0
  #journal: NetworkJournal = { records: [], since: new Date().toISOString(), dropped: 0 }

  /**
   * `readNetwork`: asked for each connection, as the user may open a domain at any time. `onUnlisted`: told of each name that is not
   * allowed.
   */
  constructor(
    private readonly readNetwork: () => SpaceNetwork,
    private readonly onUnlisted: (host: string) => void = () => {},
    private readonly readServices: () => readonly Service[] = () => [],
  ) {}

  findService(host: string, port: number): Service | undefined {
    return this.readServices().find((service) => service.name === host.toLowerCase() && service.port === port)
  }

  get journal(): NetworkJournal {
    return this.#journal
  }

  /** Null: it may go on, and counts until `leave` is called. Else why not. */
  enter(host: string, port: number): string | null {
    const reason = this.#findReason(host, port)
    if (reason) this.refuse(host, port, reason)
    else this.#connections += 1
    return reason
  }

  leave(): void {
    this.#connections -= 1
  }

  refuse(host: string, port: number, reason: string): void {
    const { records, since, dropped } = this.#journal
    const all = [...records, { host, port, decision: `deny:${reason}`, at: new Date().toISOString() }]
    const isFull = all.length > mostRecords
    if (reason === 'not-on-allowlist') this.onUnlisted(host.toLowerCase().replace(/\.$/, ''))
    this.#journal = { records: all.slice(-mostRecords), since: isFull ? all[1]!.at : since, dropped: dropped + Number(isFull) }
  }

  #findReason(host: string, port: number): string | null {
    const isFull = this.#connections >= mostConnections
    if (this.findService(host, port)) return isFull ? 'too-many-connections' : null
    const { mode, domains } = this.readNetwork()
    const name = host.toLowerCase().replace(/\.$/, '')
    // What else runs on this server's machine is nobody's to open.
    if (this.readServices().some((service) => service.name === name && service.host !== name)) return 'blocked-address'
    if (isIP(name) !== 0) {
      if (mode === 'allowlist') return 'not-a-name'
      if (!isPublicAddress(name)) return 'blocked-address'
    }
    if (mode === 'allowlist' && !domains.some((domain) => name === domain || name.endsWith(`.${domain}`))) return 'not-on-allowlist'
    if (mode === 'allowlist' ? !webPorts.includes(port) : port === mailPort || !(port > 0 && port < 65_536)) return 'port'
    return isFull ? 'too-many-connections' : null
  }
}
