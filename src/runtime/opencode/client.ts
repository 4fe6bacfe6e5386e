import { createClientCore } from './client-core'
import { createConfigurationOperations } from './configuration'
import { getDirectoryAvailability, probeDirectory } from './directory-availability'
import { createFileSystemOperations } from './file-system'
import { createHealthOperations } from './health'
import { deriveHomeDirectory, readSystemInfo } from './home-directory'
import { createMessageOperations } from './messages'
import { createPendingRequestOperations } from './pending-requests'
import { createPromptOperations } from './prompts'
import { createSessionOperations } from './sessions'
import { createShellOperations } from './shells'

export type OpencodeClient = ReturnType<typeof createOpencodeClient>

/**
 * Everything the application asks of OpenCode. An operation works in the folder it is given, else in the current one,
 * and fails with an `OpenCodeApiError` that names it.
 */
export function createOpencodeClient() {
  const core = createClientCore()
  const configuration = createConfigurationOperations(core)
  const sessions = createSessionOperations(core)
  return {
    ...core,
    ...configuration,
    ...sessions,
    ...createMessageOperations(core),
    ...createPromptOperations(core, { ...configuration, ...sessions }),
    ...createShellOperations(core),
    ...createPendingRequestOperations(core),
    ...createHealthOperations(core),
    ...createFileSystemOperations(core),
    getDirectoryAvailability,
    probeDirectory,
    deriveHomeDirectory,
    getSystemInfo: () => readSystemInfo({ ...core, ...sessions }),
  }
}

/** The window's one client. It follows the window from server to server. */
export const opencodeClient = createOpencodeClient()
