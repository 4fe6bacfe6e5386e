import type { SessionRecord } from '../../runtime/opencode/records'
import { queueBackgroundRequest } from '../../runtime/opencode/request-limiter'
import type { ListedSpace, SessionPage, SessionPageOptions } from '../../runtime/opencode/sessions'
import { captureRuntime } from '../../runtime/runtime-guard'
import { retryTransient } from '../retry'
import { startSessionLoadTrace } from '../messages/session-load-trace'

type Listing = {
  /** Without a folder the sessions of the whole server are listed. */
  directory?: string
  pageSize: number
  /** Told once, of a listing of the whole server. */
  onSpaces?(spaces: ListedSpace[] | null): void
  /** Told of the sessions that a page brought, as soon as it is there. */
  onPage?(sessions: SessionRecord[]): void
  /** Asked when one page does not hold all: somebody else may be reading the others. Null: nobody is. */
  findRest?(): Promise<readonly SessionRecord[] | null>
}

/** Lists every session, page by page. Rejects when a page can't be had after some attempts, or the server was switched. */
export async function listAllSessionPages(
  listPage: (options: SessionPageOptions) => Promise<SessionPage>,
  { directory, pageSize, onSpaces, onPage, findRest }: Listing,
): Promise<SessionRecord[]> {
  const runtime = captureRuntime()
  const scope = directory ? { directory } : { global: true }
  const operation = directory ? 'bootstrap.sessions.all' : 'global-sessions.all'
  const sessions = new Map<string, SessionRecord>()
  let cursor: string | undefined

  for (let isFirstPage = true; ; isFirstPage = false) {
    const endTrace = startSessionLoadTrace({
      operation,
      caller: isFirstPage ? 'initial-page' : 'pagination',
      requestLimit: pageSize,
      cursorPresent: cursor !== undefined,
    })
    let attempts = 0
    const options = { ...scope, limit: pageSize, ...(cursor !== undefined && { cursor }) }
    const read = () =>
      queueBackgroundRequest(() => {
        runtime.assertCurrent()
        attempts += 1
        return listPage(options)
      })
    let page: SessionPage
    try {
      page = await retryTransient(read, { retryIf: runtime.isCurrent })
      runtime.assertCurrent()
    } catch (error) {
      endTrace('error', { retryCount: Math.max(0, attempts - 1) })
      throw error
    }
    endTrace('complete', { retryCount: attempts - 1, recordCount: page.sessions.length })
    if (isFirstPage) onSpaces?.(page.spaces ?? null)

    const fresh: SessionRecord[] = []
    for (const session of page.sessions.map(stripRevertSnapshot)) {
      if (sessions.has(session.id)) continue
      sessions.set(session.id, session)
      fresh.push(session)
    }
    if (fresh.length > 0) onPage?.(fresh)
    const { next } = page.cursor
    // A server that repeats itself has nothing more to say.
    if (!next || next === cursor || fresh.length === 0) return [...sessions.values()]
    cursor = next
    const rest = isFirstPage && (await findRest?.())
    if (rest) return [...sessions.values(), ...rest.filter(({ id }) => !sessions.has(id))]
  }
}

/** Without the texts that a revert would put back into files: lists keep a great many records, and only count those files. */
export function stripRevertSnapshot(session: SessionRecord): SessionRecord {
  if (!session.revert?.files?.some(({ patch }) => patch) && !session.revert?.snapshot) return session
  const { files, snapshot: _snapshot, ...revert } = session.revert
  return { ...session, revert: { ...revert, files: files?.map((file) => ({ ...file, patch: '' })) } }
}
