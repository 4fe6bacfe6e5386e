import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import { readEnvironment } from '../../server/environment'
import { startServer } from '../../server/start'
import { pause } from '../lib/pause'
import type { createTestBrowser } from '../shell/test-browser'

// For tests only: windows on several devices at real servers, each with modules and a state of its own.

/** A server whose agent is away. */
export async function openLonelyServer() {
  const root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-device-')))
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(root, 'server'), OPENCODE_URL: 'http://127.0.0.1:9' })
  const server = await startServer(environment, { info: () => {}, warn: () => {} })
  return {
    address: server.address,
    settings: server.services.settings,
    async makeFolder(name: string): Promise<string> {
      await mkdir(join(root, name), { recursive: true })
      return join(root, name)
    },
    async close() {
      await server.close()
      await rm(root, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

export type TestDevice = ReturnType<typeof createTestBrowser>

export async function openDeviceWindow(device: TestDevice, address: string) {
  device.openWindow()
  const own = { window: globalThis.window, document: globalThis.document }
  const { setRuntimeEndpoint } = await import('../runtime/endpoint')
  const { installRuntimeSwitchReset } = await import('../runtime/switch-reset')
  setRuntimeEndpoint({ apiBaseUrl: address })
  installRuntimeSwitchReset()
  const { syncSettings } = await import('../shell/preferences/settings-sync')
  const { flushPendingSettingsSave } = await import('../runtime/settings/saving')
  const { withUnsavedChanges } = await import('./projects/save-projects')
  await import('./follow-server')
  const modules = {
    ...(await import('./projects/projects-store')),
    ...(await import('./projects/open-projects')),
    ...(await import('./directories/directory-store')),
    ...(await import('./folders/session-folders-store')),
    ...(await import('./folders/load-folders')),
    ...(await import('./projects/project-icons')),
  }
  return {
    ...modules,
    switchTo: (other: string) => setRuntimeEndpoint({ apiBaseUrl: other }),
    synchronize: () => syncSettings(),
    /** Only one window at a time has the globals of a page: lets this one act, and what it saves arrive. */
    async act(action: () => unknown): Promise<void> {
      for (const [name, value] of Object.entries(own)) vi.stubGlobal(name, value)
      await action()
      await flushPendingSettingsSave()
      const nothing = { projects: [], activeProjectId: null }
      // The record comes back as it is when no change is left that the server may not have.
      await vi.waitUntil(() => withUnsavedChanges(nothing) === nothing, { interval: 10 })
      await pause(100)
    },
  }
}
