import { startAgent } from '../dist/server/embedded-agent.js'

// Runs agents one after the other for agent-host.mjs, which says with which environment, and when one shall end.

const outside = process.cwd()
let agent = null

process.on('message', async ({ cwd, env }) => {
  if (env) {
    agent = begin(cwd, env)
    await agent.catch(giveUp)
  } else {
    await (await agent).close()
    // The folder of the test is removed next.
    process.chdir(outside)
    process.send(null)
  }
})

process.on(
  'SIGTERM',
  () =>
    void Promise.resolve(agent)
      .then((running) => running?.close())
      .finally(() => process.exit()),
)
process.on('disconnect', () => process.exit())
process.on('unhandledRejection', (error) => console.error(error))

/** As the agent does it that is a program of its own: see server/agent/main.ts. */
async function begin(cwd, { MORVALEN_AGENT_SECRET: secret, ...env }) {
  process.chdir(cwd)
  for (const name of Object.keys(process.env)) delete process.env[name]
  Object.assign(process.env, env)
  const running = await startAgent({ port: 0, dataDirectory: env.MORVALEN_AGENT_DATA, secret })
  console.log(JSON.stringify({ port: running.port }))
  return running
}

function giveUp(error) {
  console.error(error)
  process.exit(1)
}
