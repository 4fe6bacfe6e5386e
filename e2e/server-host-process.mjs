import { readEnvironment, startServer } from '../dist/server/embedded.js'

// Runs servers one after the other for server-host.ts, which says with which variables, and when one shall end.

let server = null

process.on('message', async ({ variables }) => {
  if (variables) {
    Object.assign(process.env, variables)
    server = await startServer({ ...readEnvironment(process.env), workingDirectory: variables.HOME }).catch(giveUp)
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
