import { afterAll, vi } from 'vitest'

// Runs before each test file that shares its process with others, so that it finds nothing as another file has left it.
vi.resetModules()

const timers = new Set()
const own = { setTimeout, setInterval }
for (const [name, start] of Object.entries(own)) {
  const startAndNote = (...details) => {
    const timer = start(...details)
    timers.add(timer)
    return timer
  }
  globalThis[name] = Object.defineProperties(startAndNote, Object.getOwnPropertyDescriptors(start))
}

afterAll(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
  Object.assign(globalThis, own)
  // What this file's modules still wait for must not happen in the next one.
  timers.forEach(clearTimeout)
})
