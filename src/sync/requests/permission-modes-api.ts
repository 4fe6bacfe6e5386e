/*
 * Reads and changes the permission modes kept by the server, and checks each answer against the
 * shared schema.
 */
import { type PermissionMode, type PermissionModeChange, type PermissionModes, permissionModes } from '../../contract/permissions'
import { callServer } from '../../runtime/call-server'

const path = '/api/permission-auto-accept'

/** The modes of all sessions; with the folder of a space those of the space. */
export function getPermissionAutoAccept(directory?: string): Promise<PermissionModes> {
  return callServer(path, permissionModes, { directory })
}

export function putPermissionAutoAccept(
  sessionId: string,
  mode: PermissionMode,
  directory: string | null = null,
): Promise<PermissionModes> {
  // The flag is derived from the mode: auto and safety give true, ask gives false. A null or empty
  // folder is left out of the body.
  const body: PermissionModeChange = { mode, enabled: mode !== 'ask', ...(directory && { directory }) }
  return callServer(`${path}/sessions/${encodeURIComponent(sessionId)}`, permissionModes, { method: 'PUT', directory, body })
}
