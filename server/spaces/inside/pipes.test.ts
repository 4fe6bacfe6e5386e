import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import { reachAgent } from './pipes'

// In place of space-process.js runs what an agent may have put there.

function runInstead(program: string) {
  const leadToPipes = 'const lead = (socket) => process.stdin.pipe(socket).pipe(process.stdout)'
  return spawn(process.execPath, ['--input-type=module', '-e', `import http2 from 'node:http2'; import net from 'node:net'; ${leadToPipes}; ${program}`])
}

test.each(['"no JSON"', '"null"', '\'{ "port": "80" }\'', '"x".repeat(1e6)'])('an agent that answers %s counts as one that did not start', async (answer) => {
  const child = runInstead(`
    const server = http2.createServer().on('stream', (stream) => { stream.on('error', () => {}).respond(); stream.end(${answer}) })
    server.listen(0, '127.0.0.1', () => lead(net.connect(server.address().port, '127.0.0.1')))`)
  const order = { command: 'agent', arguments: [], variables: {}, folder: '/', registration: null }
  await expect(reachAgent(child, order, new AbortController().signal)).rejects.toThrow()
  child.kill()
})
