import type { OpenCodeClient } from '@opencode/client'
import { withCode } from '../../lib/error-code'
import { normalizeCandidatePath } from '../../lib/paths'
import { getApiBaseUrl, getRuntimeKey } from '../endpoint'
import { joinServerPath } from '../server-address'
import { recordStartupTrace } from '../startup-trace'
import { createApiClient } from './api-client'
import { NotSentError } from './errors'

type Directory = string | null | undefined

/** Every worktree and every chat without a project has a folder of its own, so there is no end to them. */
const mostClients = 50

export type ClientCore = ReturnType<typeof createClientCore>

/** What all operations share: the published clients, one for each folder, and the folder that counts when none is named. */
export function createClientCore() {
  let client = createApiClient()
  let currentDirectory: string | null = null
  const scopedClients = new Map<string, OpenCodeClient>()
  const reconnectListeners: (() => void)[] = []

  function getScopedSdkClient(directory: Directory): OpenCodeClient {
    const key = normalizeOrKeep(directory) ?? ''
    const known = scopedClients.get(key)
    if (known) return known
    const made = createApiClient({ directory: key || undefined })
    scopedClients.set(key, made)
    if (scopedClients.size > mostClients) scopedClients.delete(scopedClients.keys().next().value!)
    return made
  }

  function resolveDirectory(directory: Directory): string | null {
    return normalizeCandidatePath(directory) ?? currentDirectory
  }

  return {
    /** The address of the server's API as shown in diagnostics. */
    getBaseUrl(): string {
      return joinServerPath(getApiBaseUrl(), '/api')
    },

    /** Another object after every switch of the server: compare it to know whether an answer still counts. */
    getSdkClient(): OpenCodeClient {
      return client
    },

    getScopedSdkClient,
    resolveDirectory,

    /** The client for an operation that takes an optional folder. */
    clientFor(directory?: Directory): OpenCodeClient {
      const resolved = resolveDirectory(directory)
      return resolved ? getScopedSdkClient(resolved) : client
    },

    getDirectory(): string | null {
      return currentDirectory
    },

    /** Sets the folder of all operations that name none. */
    setDirectory(directory: Directory): void {
      const next = normalizeOrKeep(directory)
      if (next === currentDirectory) return
      recordStartupTrace('opencodeClient:setDirectory', { previous: currentDirectory, next })
      currentDirectory = next
    },

    /** Points to the window's present server and forgets everything that was asked of the one before. */
    reconnectToRuntimeBaseUrl(): void {
      client = createApiClient()
      scopedClients.clear()
      for (const forget of reconnectListeners) forget()
    },

    onReconnect(forget: () => void): void {
      reconnectListeners.push(forget)
    },
  }
}

/** Stops a send whose server the window has left. Without a key any server will do. */
export function assertRuntimeUnchanged(runtimeKey: string | null | undefined): void {
  if (runtimeKey && runtimeKey !== getRuntimeKey()) {
    throw withCode(new NotSentError('Message was not sent because the runtime changed.'), 'server-changed')
  }
}

function normalizeOrKeep(directory: Directory): string | null {
  return normalizeCandidatePath(directory) ?? (directory || null)
}
