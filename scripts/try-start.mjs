import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fail, root } from './run.mjs'

// Starts the built server as a program and as a person would, asks it whether it lives and for its page, and ends it.
// Says nothing when all is well.

const dataDirectory = mkdtempSync(join(tmpdir(), 'morvalen-start-'))
const problem = (await tryOut(process.execPath, [join(root, 'dist', 'server', 'main.js')])) ?? (await tryOut('npm', ['start']))
await removeData()
if (problem) fail(`The built server does not work: ${problem}`)

/** The agent ends a moment after the server, and may make its folders only then. */
async function removeData() {
  for (let tries = 0; existsSync(dataDirectory) && tries < 20; tries += 1) {
    try {
      rmSync(dataDirectory, { recursive: true, force: true })
    } catch {
      // It is still writing.
    }
    await pause(500)
  }
}

async function tryOut(command, args) {
  const env = { ...process.env, PORT: '0', MORVALEN_DATA_DIR: dataDirectory }
  const program = spawn(command, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'inherit'], shell: process.platform === 'win32' })
  const exited = once(program, 'exit')
  const address = await readAddress(program, exited)
  const failure = address === null ? 'it named no address within 30 seconds' : await askForPage(address).catch((error) => error.message)
  program.kill()
  const [code] = await exited
  if (failure) return failure
  // npm has an exit code of its own, and is gone before the server is.
  if (command === process.execPath && code !== 0) return `it did not end well (exit code ${code})`
  return (await hasEnded(address)) ? null : `it goes on after "${command}" was told to end`
}

async function askForPage(address) {
  const health = await fetch(`${address}/health`)
  if (!health.ok) return `/health answers ${health.status}`
  const page = await fetch(address)
  if (!page.ok || !(await page.text()).includes('/assets/main-')) return `the page answers ${page.status}`
  return null
}

async function hasEnded(address) {
  for (const end = Date.now() + 15_000; Date.now() < end; await pause(100)) {
    if (!(await fetch(`${address}/health`).catch(() => null))) return true
  }
  return false
}

/** What the server prints until it names its address; null when it ends or takes too long. */
function readAddress(program, exited) {
  return new Promise((resolve) => {
    let printed = ''
    program.stdout.on('data', (chunk) => {
      printed += chunk
      const address = /http:\/\/localhost:\d+/.exec(printed)
      if (address) resolve(address[0])
    })
    exited.then(() => resolve(null))
    setTimeout(() => resolve(null), 30_000).unref()
  })
}
