import { getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import type { SessionRecord } from '../../runtime/opencode/records'
import { callPhone, followPhone } from '../../runtime/phone-plugins'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { isSessionPinned, usePinnedSessionsStore } from '../../sessions/lists/pinned-sessions-store'
import { resolveSessionDirectory } from '../../sync/session-records'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { useSessionNotificationStore } from '../../sync/activity/session-notification-store'
import { useSidebarOrderStore } from '../../sync/activity/sidebar-order-store'
import { compareSidebarSessions } from '../../sync/activity/sidebar-session-order'

/** What the phone shows of the application while that is closed: the number at its icon, and what the home screen offers to open. */
export type MobileAppSnapshot = {
  runtimeKey: string
  /** Sessions with something that the user hasn't seen. */
  attentionCount: number
  /** `project`: its id among `projects`. */
  recentSessions: { id: string; title: string; unread: boolean; project: string | null }[]
  projects: { id: string; label: string }[]
}

const mostSessions = 6

export function buildMobileAppSnapshot(): MobileAppSnapshot {
  const { activeSessions } = useGlobalSessions.getState()
  const { unseenCount } = useSessionNotificationStore.getState().index.session
  const { notifyOnSubtasks } = useUIStore.getState()
  const { projects } = useProjectsStore.getState()
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  const { ids: pins } = usePinnedSessionsStore.getState()
  const { rankById } = useSidebarOrderStore.getState()
  const isUnread = ({ id, parentID }: SessionRecord) => (unseenCount[id] ?? 0) > 0 && (!parentID || notifyOnSubtasks)
  const isPinned = ({ id, directory }: SessionRecord) => isSessionPinned(pins, directory, id)
  const recent = activeSessions
    .filter(({ parentID }) => !parentID)
    .sort((one, other) => compareSidebarSessions(one, other, isPinned, rankById))
    .slice(0, mostSessions)
  return {
    runtimeKey: getRuntimeKey(),
    attentionCount: activeSessions.filter(isUnread).length,
    recentSessions: recent.map((session) => {
      const owner = findProjectForDirectory(projects, availableWorktreesByProject, resolveSessionDirectory(session) ?? '')
      return { id: session.id, title: session.title ?? '', unread: isUnread(session), project: owner?.project.id ?? null }
    }),
    projects: projects.map((project) => ({ id: project.id, label: projectDisplayLabel(project) ?? '' })),
  }
}

/** Events come by the hundred, and nobody looks at the home screen meanwhile. */
const pause = 2_000

/** Keeps the home screen current. Phones without such a place do without. Answers how to stop. */
export function feedHomeScreen(): () => void {
  let sent = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  const send = () => {
    clearTimeout(timer)
    timer = undefined
    const snapshot = buildMobileAppSnapshot()
    const text = JSON.stringify(snapshot)
    if (text === sent) return
    sent = text
    callPhone('HomeScreen', 'update', snapshot).catch(() => {})
  }
  const schedule = () => {
    timer ??= setTimeout(send, pause)
  }
  const stores = [useGlobalSessions, useSessionNotificationStore, useProjectsStore, usePinnedSessionsStore, useSidebarOrderStore]
  const stops = [
    ...stores.map((store) => store.subscribe(schedule)),
    onRuntimeEndpointChanged(schedule),
    // From then on the page may stand still.
    followPhone<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => isActive || send()),
  ]
  schedule()
  return () => {
    clearTimeout(timer)
    for (const stop of stops) stop()
  }
}
