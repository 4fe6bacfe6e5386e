import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { PartRecord, RunningShell } from '../../runtime/opencode/records'
import { metadataOf, readBackgroundShellId } from '../../runtime/opencode/tool-calls/tool-call-readers'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent } from '../same-content'

export type BackgroundShell = RunningShell & {
  directory: string
  /** The agent goes on working while the command runs. */
  background: boolean
}

type ShellEnd = Extract<OpenCodeEvent, { type: 'shell.ended' }>['properties']['end']

/** Without `end` the shell was gone when its folder was looked at again. */
export type EndedShell = BackgroundShell & { end?: ShellEnd; endedAt: number }

export type BackgroundShellsState = {
  /** Commands that run for the agent, by the id of their shell. */
  byId: ReadonlyMap<string, BackgroundShell>
  /** Whose each shell is or was, also one of the user's own. A copy of that session shows the same command. */
  sessionIds: ReadonlyMap<string, string>
  /** The latest last. */
  ended: readonly EndedShell[]
}

const keptEnds = 100
const initial: BackgroundShellsState = { byId: new Map(), sessionIds: new Map(), ended: [] }

export const useBackgroundShellsStore = create<BackgroundShellsState>()(() => initial)

/** Known to run in the background before their start was told. */
const backgroundHints = new Set<string>()
/** Commands that the user typed into a chat: they show there. */
const shellsOfUser = new Set<string>()

registerRuntimeReset('caches', () => {
  backgroundHints.clear()
  shellsOfUser.clear()
  useBackgroundShellsStore.setState(initial)
})

export function hasRunningShells(directory: string): boolean {
  const folder = normalizePath(directory)
  return [...useBackgroundShellsStore.getState().byId.values()].some((shell) => shell.directory === folder)
}

/** Collects changes, so that the store is written once. */
class Draft {
  readonly #held = useBackgroundShellsStore.getState()
  #shells: Map<string, BackgroundShell> | null = null
  #sessionIds: Map<string, string> | null = null
  readonly #ended: EndedShell[] = []

  get shells(): BackgroundShellsState['byId'] {
    return this.#shells ?? this.#held.byId
  }

  set(shell: BackgroundShell): void {
    if (isSameContent(this.shells.get(shell.id), shell)) return
    this.#shells ??= new Map(this.#held.byId)
    this.#shells.set(shell.id, shell)
  }

  noteSession({ id, sessionID }: RunningShell): void {
    if ((this.#sessionIds ?? this.#held.sessionIds).get(id) === sessionID) return
    this.#sessionIds ??= new Map(this.#held.sessionIds)
    this.#sessionIds.set(id, sessionID)
  }

  end(shellID: string, facts: Pick<EndedShell, 'end' | 'endedAt'>): void {
    backgroundHints.delete(shellID)
    shellsOfUser.delete(shellID)
    const shell = this.shells.get(shellID)
    if (!shell) return
    this.#shells ??= new Map(this.#held.byId)
    this.#shells.delete(shellID)
    this.#ended.push({ ...shell, ...facts })
  }

  sendToBackground(shellID: string): void {
    const shell = this.shells.get(shellID)
    if (!shell) backgroundHints.add(shellID)
    else if (!shell.background) this.set({ ...shell, background: true })
  }

  publish(): void {
    if (this.#sessionIds) useBackgroundShellsStore.setState({ sessionIds: this.#sessionIds })
    if (!this.#shells) return
    const ended = this.#ended.length > 0 ? [...this.#held.ended, ...this.#ended].slice(-keptEnds) : this.#held.ended
    useBackgroundShellsStore.setState({ byId: this.#shells, ended })
  }
}

/** The events of one folder, in their order. */
export function applyShellEvents(folder: string, events: readonly OpenCodeEvent[]): void {
  const directory = normalizePath(folder)
  const draft = new Draft()
  for (const event of events) {
    if (event.type === 'shell.started') {
      const { shell } = event.properties
      draft.noteSession(shell)
      if (shellsOfUser.has(shell.id)) continue
      const background = draft.shells.get(shell.id)?.background ?? backgroundHints.has(shell.id)
      draft.set({ ...shell, directory, background })
    } else if (event.type === 'shell.ended') {
      const { shellID, end, endedAt } = event.properties
      draft.end(shellID, { end, endedAt })
    } else if (event.type === 'message.updated') {
      const { info } = event.properties
      if (info.role === 'shell' && info.status === 'running') shellsOfUser.add(info.shellID)
    } else {
      const shellID = findBackgroundShell(event)
      if (shellID) draft.sendToBackground(shellID)
    }
  }
  draft.publish()
}

/** The calls of a history that was read: after a reload nothing else tells which commands they left running. */
export function noteBackgroundCalls(parts: readonly PartRecord[]): void {
  const draft = new Draft()
  for (const part of parts) {
    const shellID = part.type === 'tool' && readBackgroundShellId(metadataOf(part))
    if (shellID) draft.sendToBackground(shellID)
  }
  draft.publish()
}

/** The shell that a tool call has left running. */
function findBackgroundShell(event: OpenCodeEvent): string | undefined {
  if (event.type === 'message.part.updated') {
    const { part } = event.properties
    return part.type === 'tool' && 'metadata' in part.state ? readBackgroundShellId(part.state.metadata) : undefined
  }
  if (event.type !== 'message.tool.transition') return undefined
  const { transition } = event.properties
  return 'metadata' in transition ? readBackgroundShellId(transition.metadata) : undefined
}

/** `listed` are all shells that run in the folder now. */
export function reconcileRunningShells(
  folder: string,
  listed: readonly RunningShell[],
  isExcluded: (shellID: string) => boolean = (id) => shellsOfUser.has(id),
): void {
  const directory = normalizePath(folder)
  const draft = new Draft()
  const running = new Set(listed.map(({ id }) => id))
  for (const { id, directory: place } of [...draft.shells.values()]) {
    if (place === directory && !running.has(id) && !isExcluded(id)) draft.end(id, { endedAt: Date.now() })
  }
  for (const shell of listed) {
    draft.noteSession(shell)
    if (isExcluded(shell.id)) continue
    draft.set({ ...shell, directory, background: draft.shells.get(shell.id)?.background ?? backgroundHints.has(shell.id) })
  }
  draft.publish()
}
