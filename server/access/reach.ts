import type { ConnectionCandidate } from '../../src/contract/devices'
import type { Environment } from '../environment'
import { listNetworkAddresses } from './network-addresses'

/** Programs that run containers add dozens of networks, and a QR code has little room. */
const mostAddresses = 6

/** Under which addresses other devices find this server now, the best one first. */
export type Reach = {
  /** For a room that opens another way. It is asked each time, since ways come and go. */
  add(read: () => ConnectionCandidate[]): void
  list(): ConnectionCandidate[]
}

export function createReach({ host, port }: Pick<Environment, 'host' | 'port'>): Reach {
  const routes: (() => ConnectionCandidate[])[] = []
  return {
    add: (read) => void routes.push(read),
    list() {
      const direct = listNetworkAddresses(host, port)
        .slice(0, mostAddresses)
        .map((url) => ({ type: 'lan' as const, url }))
      const others = routes.flatMap((read) => read())
      return [...direct, ...others.filter(({ type }) => type !== 'relay'), ...others.filter(({ type }) => type === 'relay')]
    },
  }
}
