import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fail, root } from './run.mjs'

// Starts the built server once, as a person would, asks it whether it lives and for its page, and ends it.
// Says nothing when all is well.

const dataDirectory = mkdtempSync(join(tmpdir(), 'morvalen-start-'))
const env = { ...process.env, PORT: '0', MORVALEN_DATA_DIR: dataDirectory }
const server = spawn(process.execPath, [join(root, 'dist', 'server', 'main.js')], { env, stdio: ['ignore', 'pipe', 'inherit'] })
const exited = once(server, 'exit')
const problem = await tryOut().catch((error) => error.message)
server.kill()
const [code] = await exited
rmSync(dataDirectory, { recursive: true, force: true })

if (problem) fail(`The built server does not work: ${problem}`)
if (code !== 0) fail(`The built server did not end well (exit code ${code}).`)

async function tryOut() {
  const address = await readAddress()
  if (address === null) return 'it named no address within 30 seconds'
  const health = await fetch(`${address}/health`)
  if (!health.ok) return `/health answers ${health.status}`
  const page = await fetch(address)
  if (!page.ok || !(await page.text()).includes('/assets/main-')) return `the page answers ${page.status}`
  return null
}

/** What the server prints until it names its address; null when it ends or takes too long. */
function readAddress() {
  return new Promise((resolve) => {
    let printed = ''
    server.stdout.on('data', (chunk) => {
      printed += chunk
      const address = /http:\/\/localhost:\d+/.exec(printed)
      if (address) resolve(address[0])
    })
    exited.then(() => resolve(null))
    setTimeout(() => resolve(null), 30_000).unref()
  })
}
