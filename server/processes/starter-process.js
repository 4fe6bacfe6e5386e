import { spawn } from 'node:child_process'

// What start-apart.ts runs. Plain JavaScript: Node.js takes it as it is, in development too.

const running = new Map()
/** In milliseconds. What has not cleared up and ended by then is not asked again. */
const longestFarewell = 10_000

process.on('message', ({ id, start }) => {
  if (start) run(id, start)
  else end(running.get(id))
})

// However the server has ended.
process.on('disconnect', () => {
  running.forEach(end)
  exitWhenIdle()
  setTimeout(() => process.exit(), longestFarewell + 500)
})

function exitWhenIdle() {
  if (!process.connected && running.size === 0) process.exit()
}

function run(id, { file, args, options, input }) {
  // When the server is gone, nobody has to hear that.
  const tell = (event, value) => process.send({ id, event, value }, () => {})
  try {
    const child = spawn(file, args, options)
    running.set(id, child)
    child.stdout?.on('data', (data) => tell('output', data))
    child.stderr?.on('data', (data) => tell('messages', data))
    child.stdin?.on('error', () => {}).end(input)
    child.on('error', () => tell('error'))
    // What it had written by then goes first: that is read in the next round.
    child.on('exit', (code) => setImmediate(() => setImmediate(() => tell('exit', code))))
    child.on('close', (code) => {
      running.delete(id)
      tell('close', code)
      exitWhenIdle()
    })
  } catch (error) {
    // Such as too many arguments.
    tell('messages', error.message)
    tell('close', null)
  }
}

/** With all that it has started. */
function end(child) {
  signal(child, 'SIGTERM')
  // Windows has ended it at once, and by then the number may be another program's.
  if (process.platform !== 'win32') setTimeout(() => signal(child, 'SIGKILL'), longestFarewell).unref()
}

function signal(child, name) {
  try {
    if (process.platform === 'win32' || !child?.pid) child?.kill(name)
    else process.kill(-child.pid, name)
  } catch {
    // It has ended by itself.
  }
}
