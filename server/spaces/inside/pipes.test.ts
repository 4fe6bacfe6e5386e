/*
 * Checks the server's end of the pipes against real child processes. The children stand for three
 * cases: an agent that answers rubbish, one that never speaks HTTP/2 at all, and the real
 * space-process.js in front of a web server that the test itself opens. The first two must end in
 * a rejected promise and nothing worse, since an error that escapes would end the whole server.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { answersOn } from '../../browser-control/dev-servers'
import { reachAgent, reachPrograms } from './pipes'

// In place of space-process.js runs what an agent may have put there.

function runInstead(program: string) {
  // Joins a socket to the child's own standard streams, so that the HTTP/2 server in there is
  // spoken to through the pipes.
  const leadToPipes = 'const lead = (socket) => process.stdin.pipe(socket).pipe(process.stdout)'
  return spawn(process.execPath, [
    '--input-type=module',
    '-e',
    `import http2 from 'node:http2'; import net from 'node:net'; ${leadToPipes}; ${program}`,
  ])
}

// Each entry is source text that becomes an argument of `stream.end` in the child. "null" is valid
// JSON but no object, "80" is a string where the schema wants a number, and a million characters
// pass the limit of 10,000, at which `ask` destroys the session.
test.each(['"no JSON"', '"null"', '\'{ "port": "80" }\'', '"x".repeat(1e6)'])(
  'an agent that answers %s counts as one that did not start',
  async (answer) => {
    const child = runInstead(`
    const server = http2.createServer().on('stream', (stream) => { stream.on('error', () => {}).respond(); stream.end(${answer}) })
    server.listen(0, '127.0.0.1', () => lead(net.connect(server.address().port, '127.0.0.1')))`)
    const order = { command: 'agent', arguments: [], variables: {}, folder: '/', registration: null }
    await expect(reachAgent(child, order, new AbortController().signal)).rejects.toThrow()
    child.kill()
  },
)

test('a way that is called off while it is being opened does not end the server', async () => {
  // The abort is to hit different steps of opening the session, so several delays are tried.
  for (const wait of [0, 1, 2, 3]) {
    const stop = new AbortController()
    const child = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 10_000)'])
    setTimeout(() => stop.abort(), wait)
    const order = { command: 'agent', arguments: [], variables: {}, folder: '/', registration: null }
    const reaching = reachAgent(child, order, stop.signal)
    setTimeout(() => child.kill(), 200)
    await expect(reaching).rejects.toThrow()
  }
})

test('what a program in the space serves is reached without an agent', async () => {
  const site = createServer((_request, response) => response.setHeader('content-type', 'text/html').end('x'.repeat(200_000))).listen(
    0,
    '127.0.0.1',
  )
  await once(site, 'listening')
  const { port } = site.address() as AddressInfo
  const child = spawn(process.execPath, [fileURLToPath(new URL('space-process.js', import.meta.url)), 'agent'])
  const connect = await reachPrograms(child, new AbortController().signal)
  // Nothing is expected to listen on port 1: space-process.js tries both of its addresses there
  // and then destroys the stream.
  expect([await answersOn(connect(port), port), await answersOn(connect(1), 1)]).toEqual([true, false])
  const way = connect(port)
  // `Connection: close` makes the site end the connection after its answer. Without it `toArray`
  // below, which waits for the end, would go on waiting.
  way.write(Buffer.from('GET / HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n'))
  expect((await way.toArray()).join('')).toMatch(/x{200000}/)
  site.close()
  child.kill()
})
