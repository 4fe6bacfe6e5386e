import { create } from 'zustand'
import { type SpaceEntry, spaceList, spaceOwners } from '../../contract/spaces'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { enterSessionSpaces } from '../../sessions/spaces/enter-session-spaces'
import { useUIStore } from '../../shell/ui-store'

export type SpaceAction = 'start' | 'stop' | 'restart' | 'restart_opencode' | 'setup' | 'remove'

/** What is being done to a space, or has failed. */
export type SpaceActionNote = { action: SpaceAction; failure: string | null }

/** `provider`: whose key is wanted. */
export type SpaceDialog = { kind: 'access' | 'apply' | 'setup'; spaceId: string; provider?: string }

type SpacesState = {
  /** By id, the oldest first; null: not read yet. */
  journey: ReadonlyMap<string, SpaceEntry> | null
  error: Error | null
  actions: ReadonlyMap<string, SpaceActionNote>
  dialog: SpaceDialog | null
  /** The project for which a space is being described. */
  newSpaceProjectId: string | null
  /** A dialog that has to stay until it is done. */
  isDialogHeld: boolean
}

const initial: SpacesState = { journey: null, error: null, actions: new Map(), dialog: null, newSpaceProjectId: null, isDialogHeld: false }

/** The isolated spaces of the server, as it listed them last. */
export const useSpacesStore = create<SpacesState>()(() => initial)

registerRuntimeReset('caches', () => useSpacesStore.setState(initial))

/** What a space is once this has been done. Of the others its state doesn't tell. */
const wantedStates: Partial<Record<SpaceAction, SpaceEntry['state']>> = { start: 'running', stop: 'exited' }
/** `space`: missing when there is none any more. */
export const isAsWanted = (space: SpaceEntry | undefined, action: SpaceAction) => space?.state === wantedStates[action]

let lastLoad = 0

/** An older answer that comes late changes nothing. Never rejects. */
export async function refreshSpaces(): Promise<void> {
  const load = ++lastLoad
  const runtime = captureRuntime()
  const answer = await callServer('/api/spaces', spaceList).catch((error: Error) => error)
  if (load !== lastLoad || !runtime.isCurrent()) return
  if (answer instanceof Error) useSpacesStore.setState({ error: answer })
  else showSpaces(answer)
}

/** One that was just made. A list that was asked for before doesn't have it, and counts no more. */
export function enterNewSpace(space: SpaceEntry): void {
  const { journey } = useSpacesStore.getState()
  showSpaces([...(journey?.values() ?? [])].filter(({ id }) => id !== space.id).concat(space))
  void refreshSpaces()
}

function showSpaces(entries: readonly SpaceEntry[]): void {
  const journey = new Map(entries.map((entry) => [entry.id, entry]))
  // Another window, or a second try, has done what had failed here.
  const isDone = ([id, { action, failure }]: [string, SpaceActionNote]) => failure !== null && isAsWanted(journey.get(id), action)
  useSpacesStore.setState(({ actions }) => ({
    journey,
    error: null,
    actions: [...actions].some(isDone) ? new Map([...actions].filter((entry) => !isDone(entry))) : actions,
  }))
  enterSessionSpaces(
    entries.flatMap(({ id, name, projectDirectory, directory, state, setup }) => {
      const isInTheMaking = state === 'preparing' || setup?.state === 'running'
      return projectDirectory ? [{ id, name, projectDirectory, directory, isRunning: state === 'running', isInTheMaking }] : []
    }),
  )
}

/** While spaces are switched off, a window still has to know the projects of their chats. Never rejects: then these chats are not listed. */
export async function readSpaceOwners(): Promise<void> {
  const runtime = captureRuntime()
  const owners = await callServer('/api/spaces/owners', spaceOwners).catch(() => null)
  const isOff = !useUIStore.getState().isolatedSpacesEnabled
  if (owners && isOff && runtime.isCurrent()) enterSessionSpaces(owners.map((owner) => ({ ...owner, isRunning: false })))
}

export function noteSpaceAction(spaceId: string, note: SpaceActionNote | null): void {
  useSpacesStore.setState(({ actions }) => {
    const next = new Map(actions)
    if (note) next.set(spaceId, note)
    else next.delete(spaceId)
    return { actions: next }
  })
}

export function openSpaceDialog(kind: SpaceDialog['kind'], spaceId: string, provider?: string): void {
  if (!useSpacesStore.getState().isDialogHeld) useSpacesStore.setState({ dialog: { kind, spaceId, provider } })
}
export function closeSpaceDialog(): void {
  if (!useSpacesStore.getState().isDialogHeld) useSpacesStore.setState({ dialog: null })
}
export const holdSpaceDialog = (isHeld: boolean) => useSpacesStore.setState({ isDialogHeld: isHeld })
