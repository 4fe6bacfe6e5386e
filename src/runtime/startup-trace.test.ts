/*
 * Checks the startup trace through the host globals that it fills. Every test loads a new copy of
 * the module, since the module remembers whether tracing is on, and starts with the list and its
 * time origin emptied, since those outlive a module.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readHostGlobal, writeHostGlobal } from './host-globals'
import type { StartupTraceEntry } from './startup-trace'

async function openPage(setting: string | null) {
  // Without this the second test would get the first one's module, whose remembered switch is
  // already false.
  vi.resetModules()
  vi.stubGlobal('window', { localStorage: { getItem: () => setting } })
  return import('./startup-trace')
}

const entries = () => readHostGlobal('__MORVALEN_STARTUP_TRACE__') as StartupTraceEntry[] | undefined

beforeEach(() => {
  writeHostGlobal('__MORVALEN_STARTUP_TRACE__', undefined)
  writeHostGlobal('__MORVALEN_STARTUP_TRACE_START__', undefined)
})

afterEach(() => vi.unstubAllGlobals())

test('switched off, a step runs as ever and nothing is recorded', async () => {
  const trace = await openPage(null)
  expect(await trace.traceStartupStep('loadAgents', async () => 7)).toBe(7)
  expect(entries()).toBeUndefined()
})

test('a failing step leaves its mark and fails unchanged; only the newest entries are kept', async () => {
  const trace = await openPage('on')
  const failure = new Error('no agents')
  await expect(trace.traceStartupStep('loadAgents', () => Promise.reject(failure))).rejects.toBe(failure)
  expect(entries()?.map(({ name }) => name)).toEqual(['loadAgents:start', 'loadAgents:error'])
  expect(entries()?.[1]?.data?.error).toBe('no agents')
  // With the two marks above, 602 entries are pushed; the oldest 102 go, and "step 100" to "step
  // 599" stay.
  for (let index = 0; index < 600; index += 1) trace.recordStartupTrace(`step ${index}`)
  expect(entries()?.length).toBe(500)
  expect(entries()?.at(-1)?.name).toBe('step 599')
})
