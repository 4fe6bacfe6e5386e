import type { PermissionRequest, SessionRecord } from '../../runtime/opencode/records'

type Request = Pick<PermissionRequest, 'id' | 'sessionID'>

export type AutoAcceptDependencies = {
  /** By session: whether its requests are accepted. Sessions without an entry follow their parent. */
  getPolicy(): Readonly<Record<string, boolean>>
  getSessions(): ReadonlyMap<string, Pick<SessionRecord, 'parentID' | 'directory'>>
  getSession(sessionId: string, directory: string): Promise<Pick<SessionRecord, 'parentID' | 'directory'>>
  /** "resolved" when the request no longer waits. */
  getPermissionState(sessionId: string, requestId: string, directory: string): Promise<string>
  /** Accepts the request. */
  reply(sessionId: string, requestId: string, directory: string): Promise<unknown>
  wait(milliseconds: number): Promise<unknown>
  /** Without a folder those of the whole server. */
  listPendingPermissions(directory?: string): Promise<readonly Request[]>
  getKnownPendingPermissions?(directory?: string): readonly Request[]
}

export type PermissionAutoAccept = {
  /** Answers true when the request is accepted or settled, false when it is left to the user. Never rejects. */
  processPermission(request: Request, directory: string, options?: { verifyPending?: boolean }): Promise<boolean>
  /** Takes every open request through the same rule. */
  reconcilePending(directory?: string): Promise<void>
}

/** Pauses before each attempt to reply, in ms. */
const retryPlan = [0, 500, 2_000]
/** An event and a listing may bring the same request close together. */
const acceptedTime = 5_000

/** Answers the agent's permission requests in the place of a user who chose so. */
export function createPermissionAutoAccept(dependencies: AutoAcceptDependencies): PermissionAutoAccept {
  const { getPolicy, getSessions, getSession, getPermissionState, reply, wait } = dependencies
  const runs = new Map<string, Promise<boolean>>()
  const sweeps = new Map<string, Promise<void>>()
  const acceptedAt = new Map<string, number>()

  /** The session's own choice counts, else that of the nearest session that it works for. */
  async function isAccepted(sessionId: string, folder: string): Promise<boolean> {
    const policy = getPolicy()
    const visited = new Set<string>()
    let directory = folder
    for (let id: string | undefined = sessionId; id && !visited.has(id);) {
      const choice: boolean | undefined = Object.hasOwn(policy, id) ? policy[id] : undefined
      if (choice !== undefined) return choice
      visited.add(id)
      const session: Pick<SessionRecord, 'parentID' | 'directory'> = getSessions().get(id) ?? (await getSession(id, directory))
      id = session.parentID
      directory = session.directory || directory
    }
    return false
  }

  async function run({ id, sessionID }: Request, directory: string, verifyPending: boolean): Promise<boolean> {
    if (!(await isAccepted(sessionID, directory).catch(() => false))) return false
    if (verifyPending && (await getPermissionState(sessionID, id, directory).catch(() => 'unknown')) === 'resolved') return true
    for (const pause of retryPlan) {
      if (pause > 0) await wait(pause)
      try {
        await reply(sessionID, id, directory)
        return true
      } catch {
        // The next attempt may succeed.
      }
    }
    return false
  }

  function processPermission(request: Request, directory: string, { verifyPending = true } = {}): Promise<boolean> {
    const now = Date.now()
    for (const [id, time] of acceptedAt) if (now - time >= acceptedTime) acceptedAt.delete(id)
    if (acceptedAt.has(request.id)) return Promise.resolve(true)
    const held = runs.get(request.id)
    if (held) return held
    const started = run(request, directory, verifyPending).then((isDone) => {
      if (isDone) acceptedAt.set(request.id, Date.now())
      runs.delete(request.id)
      return isDone
    })
    runs.set(request.id, started)
    return started
  }

  async function sweep(directory: string | undefined): Promise<void> {
    const seen = new Set<string>()
    const processAll = (requests: readonly Request[], verifyPending: boolean) => {
      const fresh = requests.filter(({ id }) => id && !seen.has(id) && seen.add(id))
      const folderOf = ({ sessionID }: Request) => directory ?? getSessions().get(sessionID)?.directory ?? ''
      return Promise.all(fresh.map((request) => processPermission(request, folderOf(request), { verifyPending })))
    }
    await processAll(dependencies.getKnownPendingPermissions?.(directory) ?? [], false)
    await processAll(await dependencies.listPendingPermissions(directory).catch(() => []), false)
  }

  function reconcilePending(folder?: string): Promise<void> {
    const directory = folder?.trim() || undefined
    const scope = directory ?? 'all'
    const held = sweeps.get(scope)
    if (held) return held
    const started = sweep(directory).finally(() => sweeps.delete(scope))
    sweeps.set(scope, started)
    return started
  }

  return { processPermission, reconcilePending }
}
