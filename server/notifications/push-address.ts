import { lookup as resolveName } from 'node:dns'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { networkInterfaces } from 'node:os'
import { parseUrl } from '../../src/lib/parse-url'

// A subscription names the address that its notices are sent to. It comes from a page, so it must not lead into the
// network behind this server.

const internal = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const)
  internal.addSubnet(network, prefix, 'ipv4')
/** Of IPv6 only these are handed out for the internet; some of them stand for an address of IPv4. */
const publicIPv6 = new BlockList()
publicIPv6.addSubnet('2000::', 3, 'ipv6')
const translatedIPv6 = new BlockList()
for (const [network, prefix] of [
  ['2001::', 32],
  ['2002::', 16],
] as const)
  translatedIPv6.addSubnet(network, prefix, 'ipv6')

export function isPublicAddress(address: string): boolean {
  if (isInOwnNetwork(address)) return false
  if (isIP(address) === 4) return !internal.check(address, 'ipv4')
  return isIP(address) === 6 && publicIPv6.check(address, 'ipv6') && !translatedIPv6.check(address, 'ipv6')
}

/** This machine and its neighbours may have addresses of the internet, with IPv6 nearly everywhere. No firewall stands before them here. */
function isInOwnNetwork(address: string): boolean {
  const own = new BlockList()
  for (const { cidr, family } of Object.values(networkInterfaces()).flatMap((entries = []) => entries)) {
    const [network, prefix] = cidr?.split('/') ?? []
    if (network) own.addSubnet(network, Number(prefix), family === 'IPv6' ? 'ipv6' : 'ipv4')
  }
  return isIP(address) !== 0 && own.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')
}

/** Push services are named and speak https. `ownService` is the one that whoever runs this server allows besides. */
export function isPushEndpoint(endpoint: string, ownService: string | null): boolean {
  const url = parseUrl(endpoint)
  if (!url || url.username || url.password) return false
  if (ownService && url.origin === new URL(ownService).origin) return true
  return url.protocol === 'https:' && isIP(url.hostname.replace(/^\[|\]$/g, '')) === 0 && url.hostname.includes('.')
}

/** Looks names up as usual, and refuses what leads to an internal address. */
export const lookupPublic: LookupFunction = (name, options, callback) => {
  resolveName(name, { ...options, all: true }, (error, addresses) => {
    const found = error ? [] : addresses.filter(({ address }) => isPublicAddress(address))
    const [first] = found
    if (!first) return callback(error ?? Object.assign(new Error('This name leads to an internal address.'), { code: 'EACCES' }), '', 0)
    if (options.all) callback(null, found)
    else callback(null, first.address, first.family)
  })
}
