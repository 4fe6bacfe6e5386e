import { runtimeChangedError } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'

// A draft can be sent while its worktree is still being made. The send then waits here for the folder.

type Request = { directory: Promise<string>; resolve(path: string): void; reject(error: unknown): void }

const requests = new Map<string, Request>()
/** A send that began before the end may come to wait a little after it. */
const keptAfterEnd = 60_000

/** The server knows requests by these, too. */
export function createWorktreeRequestId(): string {
  return `worktree-${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`
}

function settle(id: string, end: (request: Request) => void): void {
  const request = requests.get(id)
  if (!request) return
  end(request)
  setTimeout(() => {
    // The draft may wait for it again.
    if (requests.get(id) === request) requests.delete(id)
  }, keptAfterEnd)
}

export const pendingWorktreeRequests = {
  /** `id`: of a request that a page before this one made. */
  create(id = createWorktreeRequestId()): string {
    let ends!: Omit<Request, 'directory'>
    const directory = new Promise<string>((resolve, reject) => (ends = { resolve, reject }))
    // Nobody may be waiting.
    directory.catch(() => {})
    requests.set(id, { directory, ...ends })
    return id
  },
  isKnown: (id: string) => requests.has(id),

  resolve: (id: string, path: string) => settle(id, (request) => request.resolve(path)),
  reject: (id: string, error: unknown) => settle(id, (request) => request.reject(error)),
  /** The folder of the worktree. Rejects when it could not be made. */
  wait: (id: string): Promise<string> => requests.get(id)?.directory ?? Promise.reject(new Error('Failed to create worktree')),
}

registerRuntimeReset('caches', () => {
  for (const id of requests.keys()) pendingWorktreeRequests.reject(id, runtimeChangedError())
})
