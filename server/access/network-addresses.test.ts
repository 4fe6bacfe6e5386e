/*
 * Checks which URLs the listing gives for a listening host, with a fixed set of interfaces passed
 * in instead of the machine's own.
 */
import type { NetworkInterfaceInfo } from 'node:os'
import { expect, test } from 'vitest'
import { listNetworkAddresses } from './network-addresses'

const entry = (address: string, family: 'IPv4' | 'IPv6', internal = false) => ({ address, family, internal }) as NetworkInterfaceInfo
const interfaces = {
  lo: [entry('127.0.0.1', 'IPv4', true)],
  wifi: [entry('192.168.0.7', 'IPv4'), entry('fe80::1', 'IPv6'), entry('169.254.3.4', 'IPv4')],
}

test.each([
  ['127.0.0.1', []],
  ['localhost', []],
  ['0.0.0.0', ['http://192.168.0.7:4780']],
  ['::', ['http://192.168.0.7:4780']],
  ['fd00::7', ['http://[fd00::7]:4780']],
])('other devices find a server at %s under %j', (host, addresses) => {
  expect(listNetworkAddresses(host, 4780, interfaces)).toEqual(addresses)
})
