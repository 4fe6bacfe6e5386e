/*
 * Mounts without any output and keeps the known worktrees of the projects in step with the server
 * for as long as it is mounted. A change of server or project list, a reconnection after a
 * failure, or missed events lead to a full discovery. Events that name directories lead to a
 * smaller refresh of just the projects concerned.
 */
import { useEffect } from 'react'
import { useConfigStore } from '../config/config-store'
import { getRuntimeKey, onRuntimeEndpointChanged } from '../runtime/endpoint'
import { isVSCodeWebView } from '../runtime/platform'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { subscribeAppEvents } from '../sync/events/app-event-stream'
import { followStream } from '../sync/events/event-followers'
import { discoverAllWorktrees, listConcernedProjects, refreshWorktrees, setDiscoveryStates } from './worktree-topology'

/** Keeps the projects' worktrees current, also in windows that are too narrow for a sidebar. */
export function WorktreeFollower() {
  useEffect(() => (isVSCodeWebView() ? undefined : followWorktrees()), [])
  return null
}

function followWorktrees(): () => void {
  let run = 0
  const discover = () => {
    // Each discovery keeps its own number. When a third starts while the second still waits, the
    // second's check compares 2 with 3 and turns false, so an older answer can be told from the
    // newest.
    const own = ++run
    void discoverAllWorktrees(() => own === run)
  }

  let topologyKey: string | null = null
  const followProjects = () => {
    // The store also reports changes that leave the paths alone. Comparing this key lets only
    // another runtime, or another set or order of paths, start a discovery.
    const key = [getRuntimeKey(), ...useProjectsStore.getState().projects.map(({ path }) => path)].join('|')
    if (key !== topologyKey) discover()
    topologyKey = key
  }
  followProjects()

  const stops = [
    useProjectsStore.subscribe(followProjects),
    onRuntimeEndpointChanged(followProjects),
    useConfigStore.subscribe(({ isConnected }, previous) => {
      // Only the step from disconnected to connected counts, and then only if some project's last
      // discovery ended in an error.
      if (!isConnected || previous.isConnected) return
      if ([...useSessionUiStore.getState().worktreeDiscoveryByProject.values()].includes('error')) discover()
    }),
    followStream((change) => {
      if (change.type === 'connected' && change.eventsMissed) discover()
    }),
    subscribeAppEvents((event) => {
      if (event.type === 'session-created') {
        // A session in a directory that belongs to no known project may mean a new worktree, so
        // everything is looked up again.
        const projects = listConcernedProjects([event.directory])
        if (projects.length > 0) void refresh(projects)
        else discover()
      } else if (event.type === 'worktree-changed') {
        void refresh(listConcernedProjects(event.directories))
      }
    }),
  ]
  return () => {
    // Raising the number makes the check of a discovery still under way fail after unmounting.
    run += 1
    for (const stop of stops) stop()
  }
}

async function refresh(projects: ReturnType<typeof listConcernedProjects>): Promise<void> {
  setDiscoveryStates(projects, () => 'loading')
  const read = await refreshWorktrees(projects).catch(() => null)
  // Results are matched to projects by position, so refreshWorktrees has to answer in the order it
  // was given. One rejected entry marks its own project alone.
  projects.forEach((project, index) => {
    if (read) setDiscoveryStates([project], () => (read[index]!.status === 'fulfilled' ? 'ready' : 'error'))
  })
}
