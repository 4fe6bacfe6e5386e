import { readEnvironment, startServer } from '../dist/server/embedded.js'
import { startAgent } from './agent-host.mjs'

// Runs servers one after the other for server-host.ts, which says with which variables, and when one shall end.

let server = null
/** Variables of the server before, of which the next one knows nothing. */
let known = []

process.on('message', async ({ variables }) => {
  if (variables) {
    for (const name of known) delete process.env[name]
    known = Object.keys(variables)
    Object.assign(process.env, variables)
    const environment = readEnvironment(process.env)
    const agentCommand = { ...environment.agentCommand, start: startAgent }
    server = await startServer({ ...environment, agentCommand, workingDirectory: variables.HOME }).catch(giveUp)
    process.send(server.address)
  } else {
    await end()
    process.send(null)
  }
})

process.on('SIGTERM', () => void end().then(() => process.exit()))
process.on('disconnect', () => process.exit())
process.on('unhandledRejection', (reason) => console.error(reason))

async function end() {
  await server?.close()
  server = null
}

function giveUp(error) {
  console.error(error)
  process.exit(1)
}
