import type { LocationRef } from '@opencode/client'
import type { Log } from '../log'
import { askOpenCode } from './ask-opencode'
import type { OpenCodeLink } from './link/open-code-link'
import { readSessionsAtWork } from './sessions/sessions-at-work'
import type { MessageStream } from './stream/message-stream'

type Options = { openCode: OpenCodeLink; stream: MessageStream; log: Log }

/** What OpenCode holds ready for a folder: its configuration as it was read, its plugins and its MCP servers. */
export type FolderServices = {
  /** For a folder that nobody uses: OpenCode makes them again when somebody does. */
  release(directory: string): Promise<void>
  /**
   * Has OpenCode read a folder's files again; null: those of every folder. One where sessions are at work waits until they are
   * done, unless they may be interrupted. Answers whether all is done; `onLater` is called for each folder that had to wait.
   */
  renew(directory: string | null, options?: { mayInterrupt?: boolean; onLater?: () => void }): Promise<boolean>
  /** Resolves when each folder that may be read anew by now has been. What begins to work there earlier would end with it. */
  whenRenewed(): Promise<unknown>
  /** `isInUse`: it is only read again. */
  onDropped(listener: (directory: string, isInUse: boolean) => void): void
  /** To be awaited before a prompt: what the agent gets later is not known to the model that begins. Never rejects. */
  prepare(directory: string): Promise<void>
  /** Enters what adds something to a folder, if it isn't there yet. */
  onPrepare(add: (directory: string) => Promise<void> | undefined): void
}

/** In milliseconds. A prompt waits no longer. */
const longestPreparation = 3_000

export function createFolderServices({ openCode, stream, log }: Options): FolderServices {
  const listeners: ((directory: string, isInUse: boolean) => void)[] = []
  const additions: Parameters<FolderServices['onPrepare']>[0][] = []
  /** The folders where sessions are still at work, and who wants to know when they are read anew. */
  const waiting = new Map<string, (() => void)[]>()
  let renewing: Promise<unknown> = Promise.resolve()

  async function drop(directory: string, isInUse: boolean): Promise<void> {
    await askOpenCode(openCode, '/api/debug/location', { method: 'DELETE', directory })
    // OpenCode itself does not tell, and another window may be showing this folder.
    stream.publish({ type: 'location.shutdown', properties: {} }, directory)
    for (const listener of listeners) listener(directory, isInUse)
  }

  async function renewWaiting(): Promise<void> {
    if (waiting.size === 0) return
    const busy = await listBusyFolders(openCode)
    const idle = [...waiting].filter(([directory]) => !busy.has(directory))
    for (const [directory] of idle) waiting.delete(directory)
    await Promise.all(
      idle.map(async ([directory, followers]) => {
        await drop(directory, true).catch((error: unknown) => {
          waiting.set(directory, [...followers, ...(waiting.get(directory) ?? [])])
          throw error
        })
        for (const follow of followers) follow()
      }),
    )
  }

  function considerWaiting(): void {
    const next = renewWaiting().catch((error: unknown) => log.warn('opencode', 'A folder could not be read anew', error))
    renewing = Promise.all([renewing, next])
  }

  openCode.onEvent(({ type }) => {
    if (/^session\.execution\.(succeeded|failed|interrupted)$/.test(type)) considerWaiting()
  })
  // Sessions may have ended unheard. Whether OpenCode has started anew, and so read everything already, nobody can tell.
  openCode.onGap(considerWaiting)

  return {
    release: (directory) => drop(directory, false),
    async renew(directory, { mayInterrupt = false, onLater = () => {} } = {}) {
      const folders = directory === null ? await askOpenCode<LocationRef[]>(openCode, '/api/debug/location') : [{ directory }]
      const busy = mayInterrupt ? new Set() : await listBusyFolders(openCode)
      for (const folder of folders) {
        if (busy.has(folder.directory)) waiting.set(folder.directory, [...(waiting.get(folder.directory) ?? []), onLater])
      }
      const idle = folders.filter((folder) => !busy.has(folder.directory))
      await Promise.all(idle.map((folder) => drop(folder.directory, true)))
      // What was at work may have ended before anybody waited for that.
      considerWaiting()
      return idle.length === folders.length
    },
    whenRenewed: () => renewing,
    onDropped: (listener) => void listeners.push(listener),
    async prepare(directory) {
      const isLate = new Promise((resolve) => setTimeout(resolve, longestPreparation).unref())
      await Promise.race([Promise.allSettled(additions.map((add) => add(directory))), isLate])
    },
    onPrepare: (add) => void additions.push(add),
  }
}

/** Where sessions are at work. They would end with what OpenCode drops. */
async function listBusyFolders(openCode: OpenCodeLink): Promise<Set<string>> {
  return new Set((await readSessionsAtWork(openCode)).map(({ location }) => location.directory))
}
