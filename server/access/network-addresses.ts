import { networkInterfaces } from 'node:os'
import { isIP } from 'node:net'

const everywhere = ['0.0.0.0', '::']
/** Whether a server that listens there answers its own machine alone. */
export const isOfThisMachine = (host: string) => host === 'localhost' || host === '::1' || host.startsWith('127.')

/** Where other devices of the network find a server that listens at this host. Empty: it is there for this machine alone. */
export function listNetworkAddresses(host: string, port: number, interfaces = networkInterfaces()): string[] {
  if (isOfThisMachine(host)) return []
  if (!everywhere.includes(host)) return [`http://${isIP(host) === 6 ? `[${host}]` : host}:${port}`]
  const own = Object.values(interfaces).flatMap((entries = []) => entries)
  return own
    .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('169.254.'))
    .map(({ address }) => `http://${address}:${port}`)
}
