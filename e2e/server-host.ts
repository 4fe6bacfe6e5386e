import { fork, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { tmpdir } from 'node:os'
import { fileURLToPath } from 'node:url'
import type { ServerProgram } from './server'

/**
 * One process in which the servers of a worker follow each other: starting one, and waiting until it has become quick, costs more
 * than many a test. They share its port as well, so that the browser knows their scripts already, and nothing else: each has a home,
 * data and an agent of its own.
 */
export function createServerHost(): ServerProgram {
  let child: ChildProcess | null = null
  let port = '0'
  const tell = async (host: ChildProcess, variables?: Record<string, string>): Promise<string> => {
    const waiting = new AbortController()
    const ended = once(host, 'exit', waiting).then(() => Promise.reject(new Error('The process of the server has ended.')))
    host.send({ variables })
    const [address] = await Promise.race([once(host, 'message', waiting), ended]).finally(() => waiting.abort())
    return address
  }
  return {
    async begin(variables) {
      child ??= startHost(() => (child = null))
      const address = await tell(child, variables.PORT === '0' ? { ...variables, PORT: port } : variables)
      port = new URL(address).port
      return address
    },
    async leave() {
      if (child) await tell(child)
    },
    async end(signal) {
      if (!child) return
      const exited = once(child, 'exit')
      child.kill(signal)
      await exited
    },
  }
}

function startHost(forget: () => void): ChildProcess {
  const program = fileURLToPath(new URL('server-host-process.mjs', import.meta.url))
  return fork(program, { cwd: tmpdir(), env: { PATH: process.env.PATH }, execArgv: [], stdio: ['ignore', 'ignore', 'inherit', 'ipc'] }).on(
    'exit',
    forget,
  )
}
