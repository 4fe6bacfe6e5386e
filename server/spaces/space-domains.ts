import { allowlistDomain } from '../../src/contract/spaces'
import { oneAtATimeByKey } from '../../src/lib/in-turn'
import type { SpaceBook } from './space-book'

/** Questions at once. An agent may try any number of names. */
const mostWanted = 20

/** The domains that a space may reach, and those about which its user has to decide. */
export class SpaceDomains {
  readonly #inTurn = oneAtATimeByKey()

  constructor(private readonly book: SpaceBook) {}

  /** The user is asked once about each domain. */
  noteWanted(id: string, host: string): Promise<void> {
    return this.#inTurn(id, async () => {
      const { wanted, declined } = this.book.require(id)
      const isKnown = wanted.includes(host) || declined.includes(host)
      if (isKnown || wanted.length >= mostWanted || !allowlistDomain.safeParse(host).success) return
      await this.book.changeAndTell(id, { wanted: [...wanted, host] })
    })
  }

  open(id: string, domain: string): Promise<void> {
    return this.#inTurn(id, async () => {
      const { network, wanted } = this.book.require(id)
      const isOpen = (host: string) => host === domain || host.endsWith(`.${domain}`)
      await this.book.changeAndTell(id, {
        network: { ...network, domains: [...new Set([...network.domains, domain])] },
        wanted: wanted.filter((host) => !isOpen(host)),
      })
    })
  }

  decline(id: string, domain: string): Promise<void> {
    return this.#inTurn(id, async () => {
      const { wanted, declined } = this.book.require(id)
      await this.book.changeAndTell(id, { wanted: wanted.filter((host) => host !== domain), declined: [...new Set([...declined, domain])] })
    })
  }
}
