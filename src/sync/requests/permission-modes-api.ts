import { type PermissionMode, type PermissionModeChange, permissionModes } from '../../contract/permissions'
import { runtimeFetch } from '../../runtime/request'

export type PermissionAutoAcceptSnapshot = { modes: Readonly<Record<string, PermissionMode>>; revision?: number }

const path = '/api/permission-auto-accept'

/** The modes of all sessions; with the folder of a space those of the space. */
export async function getPermissionAutoAccept(directory?: string): Promise<PermissionAutoAcceptSnapshot> {
  // The signal keeps the answer from being older than the call.
  return readSnapshot(await runtimeFetch(path, { directory, signal: new AbortController().signal }))
}

export async function putPermissionAutoAccept(
  sessionId: string,
  mode: PermissionMode,
  directory: string | null = null,
): Promise<PermissionAutoAcceptSnapshot> {
  const change: PermissionModeChange = { mode, enabled: mode !== 'ask', ...(directory && { directory }) }
  return readSnapshot(await runtimeFetch(`${path}/sessions/${encodeURIComponent(sessionId)}`, {
    method: 'PUT', directory, headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(change),
  }))
}

async function readSnapshot(response: Response): Promise<PermissionAutoAcceptSnapshot> {
  if (!response.ok) throw new Error(`Permission auto-accept request failed (${response.status})`)
  const snapshot = permissionModes.safeParse(await response.json())
  if (!snapshot.success) throw new Error('Invalid permission auto-accept response')
  return snapshot.data
}
