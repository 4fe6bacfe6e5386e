// Runs in the container of a space, which has no network at all. The pipes to the server are its only way out: "gate" brings the
// requests of the space's programs to the server, which decides about them; "agent" starts the agent and lets the server reach it.

import { spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { connect, createServer } from 'node:http2'
import { connect as connectTo, createServer as createListener } from 'node:net'
import { tmpdir } from 'node:os'
import { join as joinPath } from 'node:path'
import { createInterface } from 'node:readline'

/** In milliseconds. A server that was killed may leave the pipes open. */
const longestSilence = 90_000
/** HTTP/2 takes only a real socket for granted. This one leads to the pipes. */
const socketPath = joinPath(tmpdir(), `space-${process.pid}-${Date.now()}`)
process.stdin.on('error', end).on('end', end)
process.stdout.on('error', end)

let agent = null
let isEnding = false

function leadToPipes(socket) {
  socket.on('error', end).on('close', end)
  process.stdin.pipe(socket).pipe(process.stdout)
}

/** Each pipe that closes leads here. A program that is told a second time to end often does so at once, and loses its last words. */
function end() {
  if (isEnding) return
  isEnding = true
  if (agent) signalAgent('SIGTERM')
  setTimeout(
    () => {
      if (agent) signalAgent('SIGKILL')
      process.exit()
    },
    agent ? 3_000 : 0,
  )
}

function signalAgent(signal) {
  try {
    process.kill(-agent.pid, signal)
  } catch {
    // It has ended.
  }
}

function join(one, other) {
  one.on('error', () => other.destroy())
  other.on('error', () => one.destroy())
  one.pipe(other).pipe(one)
}

function endWith(session) {
  // A clock that stands still while the machine sleeps.
  let heardAt = performance.now()
  session
    .on('ping', () => (heardAt = performance.now()))
    .on('error', () => {})
    .on('close', end)
  setInterval(() => performance.now() - heardAt > longestSilence && end(), longestSilence / 3)
}

// ---- the way out

function openGate(port) {
  createListener(leadToPipes).listen(socketPath, () => {
    const session = connect('http://gate', { createConnection: () => connectTo(socketPath) })
    endWith(session)
    createListener({ allowHalfOpen: true }, (program) => {
      join(program, session.request({ ':method': 'CONNECT', ':authority': 'gate' }, { endStream: false }))
    }).listen(port, '127.0.0.1', () => session.request({ ':path': '/open' }).on('error', end).resume())
  })
}

// ---- the agent

function serveAgent() {
  const server = createServer()
  server.on('session', endWith)
  server.on('stream', (stream, headers) => {
    stream.on('error', () => {})
    if (headers[':method'] === 'CONNECT') return reachProgram(stream, Number(headers[':authority'].split(':')[1]))
    let text = ''
    stream.setEncoding('utf8').on('data', (piece) => (text += piece))
    stream.on('end', async () => {
      const answer = await startAgent(JSON.parse(text)).catch((error) => ({ error: error.message }))
      stream.respond({ ':status': 200 })
      stream.end(JSON.stringify(answer))
    })
  })
  server.listen(socketPath, () => leadToPipes(connectTo(socketPath)))
}

/** The agent, or whatever else listens here. Some programs only do so at the second address. */
function reachProgram(stream, port, [host, ...others] = ['127.0.0.1', '::1']) {
  const connection = connectTo({ port, host, allowHalfOpen: true }, () => {
    others = []
    stream.respond({ ':status': 200 })
    join(stream, connection)
  })
  connection.on('error', () => (others.length > 0 ? reachProgram(stream, port, others) : stream.destroy()))
}

/** `registration`: the file in which it writes down where it listens. Without one it says so in a line of JSON. */
function startAgent({ command, arguments: args, variables, folder, registration }) {
  return new Promise((resolve, reject) => {
    agent = spawn(command, args, { cwd: folder, env: { ...process.env, ...variables }, stdio: ['pipe', 'pipe', 'inherit'], detached: true })
    agent.on('error', reject)
    agent.on('exit', (code) => process.exit(code ?? 1))
    createInterface({ input: agent.stdout }).on('line', (line) => {
      const port = /^\{.*"port": ?(\d+)/.exec(line)?.[1]
      if (port) resolve({ port: Number(port) })
    })
    const look = async () => {
      const found = await readFile(registration, 'utf8')
        .then(JSON.parse)
        .catch(() => null)
      if (found?.url) resolve({ port: Number(new URL(found.url).port), password: found.password })
      else setTimeout(look, 100)
    }
    if (registration) void look()
  })
}

if (process.argv[2] === 'gate') openGate(Number(process.argv[3]))
else serveAgent()
