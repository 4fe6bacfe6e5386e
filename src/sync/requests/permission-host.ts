import { getRuntimeApis } from '../../runtime/apis'
import type { PermissionRequest } from '../../runtime/opencode/records'

/** An editor may show permission requests itself. */
type PermissionHost = {
  /** Answers true when the editor takes the request. */
  checkPermission?(request: PermissionRequest, directory: string): Promise<boolean>
  reconcilePendingPermissions?(directory?: string): Promise<void>
}

function host(): PermissionHost | undefined {
  return getRuntimeApis()?.vscode as PermissionHost | undefined
}

/** Null where there is no such editor. */
export function offerToHost(request: PermissionRequest, directory: string): Promise<boolean> | null {
  return (
    host()
      ?.checkPermission?.(request, directory)
      .catch(() => false) ?? null
  )
}

export async function withoutRequestsOfHost(requests: PermissionRequest[], directory: string): Promise<PermissionRequest[]> {
  if (!host()?.checkPermission) return requests
  const taken = await Promise.all(requests.map((request) => offerToHost(request, directory)))
  return requests.filter((_, index) => !taken[index])
}

/** The mode of a session was changed: the editor takes back the questions that need no answer any more. */
export async function reconcileVSCodePendingPermissions(directory: string | null): Promise<void> {
  await host()?.reconcilePendingPermissions?.(directory ?? undefined)
}
