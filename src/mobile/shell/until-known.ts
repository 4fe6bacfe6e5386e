import { captureRuntime } from '../../runtime/runtime-guard'
import { type Attention, noteAttention } from '../../sessions/attention'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'

/** In milliseconds. Whoever has waited for so long has put the phone away. */
const patience = 60_000

/**
 * For what opens the application: its server may not have named the projects yet, and still less their worktrees. `isKnown` is asked
 * again whenever something of them or of the chat changes. Answers false when nothing has come of it.
 */
export function untilKnown(isKnown: () => boolean): Promise<boolean> {
  if (isKnown()) return Promise.resolve(true)
  const runtime = captureRuntime()
  return new Promise((resolve) => {
    const end = (answer: boolean) => {
      clearTimeout(timer)
      for (const stop of stops) stop()
      resolve(answer)
    }
    const look = () => {
      if (!runtime.isCurrent()) end(false)
      else if (isKnown()) end(true)
    }
    const timer = setTimeout(() => end(false), patience)
    const stops = [useProjectsStore.subscribe(look), useSessionUiStore.subscribe(look), useDirectoryStore.subscribe(look)]
  })
}

/**
 * The same for what then takes the window to another chat. Answers by which the caller sees whether the user has gone on meanwhile: at the
 * start the window first shows by itself what it showed last.
 */
export async function untilKnownToUser(isKnown: () => boolean): Promise<{ isTold: boolean; attention: Attention }> {
  const wasKnown = isKnown()
  if (!wasKnown) await untilKnown(isChatShown)
  const attention = noteAttention()
  return { isTold: wasKnown || (await untilKnown(isKnown)), attention }
}

/** Right after the start there is none yet. */
export function isChatShown(): boolean {
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  return currentSessionId !== null || newSessionDraft.open
}

/** The server has named its projects, or the phone knows them from last time. */
export function hasProjects(): boolean {
  const { projects, hasServerSnapshot } = useProjectsStore.getState()
  return hasServerSnapshot || projects.length > 0
}

/** Each project has been asked for its worktrees, too. */
export function hasWorktrees(): boolean {
  const { projects, hasServerSnapshot } = useProjectsStore.getState()
  const { worktreeDiscoveryByProject: states } = useSessionUiStore.getState()
  return hasServerSnapshot && projects.every(({ path }) => ['ready', 'error'].includes(states.get(path) ?? ''))
}
