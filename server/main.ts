import { spawn } from 'node:child_process'
import { listNetworkAddresses } from './access/network-addresses'
import { readEnvironment } from './environment'
import { terminalLog } from './log'
import { policyPath } from './policy'
import { endPrograms } from './processes/run-program'
import { endStarter } from './processes/start-apart'
import { startServer } from './start'
import { StartFailure } from './start-failure'

/** A person who ends the server does not wait longer than this. */
const longestFarewell = 10_000
/** One Ctrl+C can arrive twice, from the terminal and from npm. Only a later one means "at once". */
const echo = 1_000
const endingSignals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const

async function main(): Promise<void> {
  const environment = { ...readEnvironment(process.env), looksForOpenCode: true }
  const server = await startServer(environment)
  server.services.restart = () =>
    void server.close().then(() => {
      // This process stays, and what it runs would go on and write into the files of the next server.
      endPrograms()
      endStarter()
      handOver(server.services.environment.port)
    })
  // In development the pages, and so the address to open, are another program's.
  const addresses = [server.address, ...listNetworkAddresses(server.services.environment.host, server.services.environment.port)]
  if (environment.pagesDirectory !== null) console.log(`\n${addresses.map((address) => `  ${address}\n`).join('')}`)
  if (environment.policy?.unreadable) {
    terminalLog.warn('policy', `${policyPath(process.platform, process.env)} can't be read, so nothing of it holds.`)
  }

  let endingSince: number | null = null
  const end = () => {
    if (endingSince !== null && performance.now() - endingSince > echo) process.exit(1)
    if (endingSince !== null) return
    endingSince = performance.now()
    setTimeout(() => process.exit(1), longestFarewell).unref()
    void server.close().then(() => process.exit(0))
  }
  for (const signal of endingSignals) process.on(signal, end)
}

/** The new program runs as a child of the old one, so that the terminal still shows and ends it. */
function handOver(port: number): void {
  const env = { ...process.env, PORT: String(port), MORVALEN_RESTARTED: '1' }
  const child = spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], { env, stdio: 'inherit' })
  child.on('exit', (code) => process.exit(code ?? 1))
  for (const signal of endingSignals) process.removeAllListeners(signal).on(signal, () => child.kill(signal))
}

// One failed errand in the background is no reason to end the work of all others.
process.on('unhandledRejection', (reason) => terminalLog.warn('server', 'Something failed unnoticed', reason))

main().catch((error) => {
  console.error(error instanceof StartFailure ? error.message : error)
  process.exit(1)
})
