import { join } from 'node:path'
import { defaultDataDirectory } from '../environment'
import { startAgent } from './start-agent'

/**
 * The agent as a program of its own. It takes what it needs from its environment, says where it listens in one line of
 * JSON, and ends with the server that started it.
 */
async function main(): Promise<void> {
  const { MORVALEN_AGENT_PORT = '0', MORVALEN_AGENT_DATA, MORVALEN_AGENT_SECRET, MORVALEN_AGENT_PARENT } = process.env
  const port = Number(MORVALEN_AGENT_PORT)
  if (!Number.isInteger(port) || port < 0 || port > 65_535) throw new Error(`MORVALEN_AGENT_PORT is not a port: ${MORVALEN_AGENT_PORT}`)
  // Commands that the agent runs have no business knowing it.
  delete process.env.MORVALEN_AGENT_SECRET

  const dataDirectory = MORVALEN_AGENT_DATA || join(defaultDataDirectory(process.platform, process.env), 'agent')
  const agent = await startAgent({ port, dataDirectory, secret: MORVALEN_AGENT_SECRET || null })
  console.log(JSON.stringify({ port: agent.port }))

  let ending = false
  const end = () => {
    if (ending) return
    ending = true
    // Whatever hangs does not keep the process: the logs are complete at any moment.
    setTimeout(() => process.exit(0), 5_000).unref()
    void agent.close().finally(() => process.exit(0))
  }
  process.once('SIGINT', end)
  process.once('SIGTERM', end)
  if (MORVALEN_AGENT_PARENT === '1') process.stdin.on('end', end).on('error', end).resume()
}

process.on('unhandledRejection', (error) => console.error(error))
main().catch((error: unknown) => {
  console.error(error instanceof Error ? error.message : error)
  process.exit(1)
})
