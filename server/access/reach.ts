import type { ConnectionCandidate } from '../../src/contract/devices'
import type { Environment, Reach } from '../services'
import { listNetworkAddresses } from './network-addresses'

/** Programs that run containers add dozens of networks, and a QR code has little room. */
const mostAddresses = 6

export function createReach({ host, port }: Pick<Environment, 'host' | 'port'>): Reach {
  const routes: (() => ConnectionCandidate[])[] = []
  return {
    add: (read) => void routes.push(read),
    list() {
      const direct = listNetworkAddresses(host, port).slice(0, mostAddresses).map((url) => ({ type: 'lan' as const, url }))
      const others = routes.flatMap((read) => read())
      return [...direct, ...others.filter(({ type }) => type !== 'relay'), ...others.filter(({ type }) => type === 'relay')]
    },
  }
}
