import { fork } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { tmpdir } from 'node:os'
import { PassThrough } from 'node:stream'
import { fileURLToPath } from 'node:url'

// The agents of a worker follow each other in one process, like its servers. Only an agent that ends in good order makes room for
// the next one there. Where a test ends it in another way, the process itself ends, as it does for users.

let free = null

/** In place of `spawn`, for the demonstration agent. */
export function startAgent(_command, _arguments, { cwd, env }) {
  const host = free ?? startHost()
  free = null
  host.send({ cwd, env })
  return new HostedAgent(host)
}

function startHost() {
  const program = fileURLToPath(new URL('agent-host-process.mjs', import.meta.url))
  // In a group of its own, for an agent that hangs is ended with its group.
  const host = fork(program, { cwd: tmpdir(), execArgv: [], detached: true, stdio: ['ignore', 'pipe', 'pipe', 'ipc'] })
  return host.on('exit', () => free === host && (free = null))
}

/** As much of a child process as the server looks at. */
class HostedAgent extends EventEmitter {
  stdin = new PassThrough()
  stdout = new PassThrough()
  stderr = new PassThrough()
  exitCode = null
  signalCode = null

  constructor(host) {
    super()
    this.host = host
    this.pid = host.pid
    host.stdout.pipe(this.stdout)
    host.stderr.pipe(this.stderr)
    const leave = (code, signal) => {
      host.off('exit', leave).off('message', makeRoom)
      host.stdout.unpipe(this.stdout)
      host.stderr.unpipe(this.stderr)
      Object.assign(this, { exitCode: code, signalCode: signal })
      this.emit('exit', code, signal)
    }
    const makeRoom = () => {
      free = host
      leave(0, null)
    }
    host.on('exit', leave).on('message', makeRoom)
    this.stdin.on('finish', () => host.connected && host.send({ env: null }))
  }

  kill(signal) {
    return this.host.kill(signal)
  }
}
