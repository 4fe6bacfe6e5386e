/*
 * Runs the ownership check on a fixed socket table, so neither open connections nor the platform's
 * own table matter. Each case alters one base connection, and the check must find the row of the
 * caller's end, whose user decides.
 */
import { expect, it } from 'vitest'
import { type Connection, isOfAccount } from './connection-owner'

/**
 * Each group of four bytes stands backwards, so FFFF0000 reads as 0000ffff and the whole as the
 * prefix ::ffff: of an IPv4 address.
 */
const mapped = '0000000000000000FFFF0000'
/** Listening at port 4780, with connections of the accounts 1000, 1001 and root, and the rest of one that is closed. */
const table = `  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode
   0: 00000000:12AC 00000000:0000 0A 00000000:00000000 00:00000000 00000000  1000        0 1 1 0 100 0 0 10 0
   1: 0100007F:9C40 0100007F:12AC 01 00000000:00000000 00:00000000 00000000  1000        0 2 1 0 20 4 30 10 -1
   2: 0100007F:12AC 0100007F:9C40 01 00000000:00000000 00:00000000 00000000  1000        0 3 1 0 20 4 30 10 -1
   3: 0100007F:9C41 0100007F:12AC 01 00000000:00000000 00:00000000 00000000  1001        0 4 1 0 20 4 30 10 -1
   4: 0200007F:9C40 0100007F:12AC 01 00000000:00000000 00:00000000 00000000  1001        0 5 1 0 20 4 30 10 -1
   5: 0100007F:9C42 0100007F:12AC 01 00000000:00000000 00:00000000 00000000     0        0 6 1 0 20 4 30 10 -1
   6: 0100007F:9C43 0100007F:12AC 06 00000000:00000000 03:00001770 00000000     0        0 0 3 0
   7: ${mapped}0100007F:9C44 ${mapped}0100007F:12AC 01 00000000:00000000 00:00000000 00000000  1000        0 7 1 0 20 4 30 10 -1
   8: 00000000000000000000000001000000:9C45 00000000000000000000000001000000:12AC 01 00000000:00000000 00:00000000 00000000  1000        0 8 1 0 20 4 30 10 -1`

// Ports are hexadecimal in the table: 9C41 is 40001, 12AC is 4780. Port 40003 has a row naming
// root, but its state 06 is not established, so it must not pass. With 4781 no listening row
// matches, which gives true before any user is compared.
it.each<[string, Partial<Connection>, boolean]>([
  ['its own account', {}, true],
  ['another account', { remotePort: 40001 }, false],
  ['another account that has taken the same port at another address', { remoteAddress: '127.0.0.2' }, false],
  ['root', { remotePort: 40002 }, true],
  ['somebody who has gone', { remotePort: 40003 }, false],
  [
    'its own account by an IPv4 address in an IPv6 socket',
    { remoteAddress: '::ffff:127.0.0.1', localAddress: '::ffff:127.0.0.1', remotePort: 40004 },
    true,
  ],
  ['its own account by IPv6', { remoteAddress: '::1', localAddress: '::1', remotePort: 40005 }, true],
  ['anybody, where the table does not know the server', { remotePort: 40001, localPort: 4781 }, true],
])('a connection of %s', (_name, change, isOwn) => {
  // `change` comes last so that it overrides the base, which matches row 1.
  expect(
    isOfAccount(table, { remoteAddress: '127.0.0.1', remotePort: 40000, localAddress: '127.0.0.1', localPort: 4780, ...change }, 1000),
  ).toBe(isOwn)
})
