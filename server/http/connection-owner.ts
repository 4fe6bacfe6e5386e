import { readFileSync } from 'node:fs'
import { parseUrl } from '../../src/lib/parse-url'

/** The two ends of a connection on this machine, as the server's socket names them. */
export type Connection = { remoteAddress?: string; remotePort?: number; localAddress?: string; localPort?: number }

const established = '01'
const listening = '0A'
/** Forwards into virtual machines and containers run as root. */
const root = 0

/**
 * Whether a program of the server's own account has made this connection. All accounts of a machine reach its ports, and those of others
 * are strangers. Only Linux tells; elsewhere everybody passes.
 */
export function isOwnConnection(connection: Connection): boolean {
  if (process.platform !== 'linux') return true
  return isOfAccount(['tcp', 'tcp6'].map(readTable).join('\n'), connection, process.getuid!())
}

/** At once: the kernel has it in memory, and on a busy machine each request on a new connection would wait for a free thread. */
function readTable(name: string): string {
  try {
    return readFileSync(`/proc/net/${name}`, 'utf8')
  } catch {
    return ''
  }
}

export function isOfAccount(table: string, { remoteAddress, remotePort, localAddress, localPort }: Connection, account: number): boolean {
  const lines = table.split('\n').map((line) => line.trim().split(/\s+/))
  const hasPort = (end: string | undefined, port = 0) => Number.parseInt(end?.split(':')[1] ?? '', 16) === port
  // A table that doesn't even know this server's port knows nothing.
  if (!lines.some(([, local, , state]) => state === listening && hasPort(local, localPort))) return true
  const isEnd = (end: string | undefined, address = '', port = 0) =>
    hasPort(end, port) && readKernelAddress(end!.split(':')[0]!) === plainAddress(address)
  // The other end is a socket of this machine, too. Once it is closed its line names root, whoever it belonged to.
  return lines.some(
    ([, local, remote, state, , , , user]) =>
      state === established &&
      (Number(user) === account || Number(user) === root) &&
      isEnd(local, remoteAddress, remotePort) &&
      isEnd(remote, localAddress, localPort),
  )
}

/** The kernel writes each group of four bytes backwards. */
function readKernelAddress(text: string): string {
  const bytes = (text.match(/.{8}/g) ?? []).flatMap((group) => group.match(/../g)!.toReversed())
  if (bytes.length === 4) return bytes.map((byte) => Number.parseInt(byte, 16)).join('.')
  return plainAddress((bytes.join('').match(/.{4}/g) ?? []).join(':'))
}

/** Without the zone, shortened, and an IPv4 address always as such. */
function plainAddress(address: string): string {
  if (!address.includes(':')) return address
  const short = parseUrl(`http://[${address.replace(/%.*/, '')}]`)?.hostname.slice(1, -1) ?? address
  const [, high, low] = /^::ffff:([\da-f]+):([\da-f]+)$/.exec(short) ?? []
  if (!high || !low) return short
  return [high, low].flatMap((group) => [Number.parseInt(group, 16) >> 8, Number.parseInt(group, 16) & 255]).join('.')
}
