import type { SessionRecord } from '../../runtime/opencode/records'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { isSessionInWork } from '../../sessions/metadata/session-work'
import type { SidebarRanks } from '../../sync/activity/sidebar-order-store'
import { compareSidebarSessions } from '../../sync/activity/sidebar-session-order'
import { isPinnedIn } from './project-sections'
import type { ZoneItem } from './row-model-input'
import type { ProjectSection } from './sidebar-group'

type ZoneSources = { pinnedSessionIds: ReadonlySet<string>; ranks: SidebarRanks; showPinned: boolean; showWork: boolean }
type Zones = { pinnedItems: ZoneItem[]; workItems: ZoneItem[] }

/** A section is built anew when one of its pins changes, so what was found in it holds for as long as it lives. */
const candidates = new WeakMap<ProjectSection, (ZoneItem & { isPinned: boolean; isInWork: boolean })[]>()

/** The sessions that show above the projects. One that is pinned and in progress shows once, as pinned. */
export function collectZoneItems(sections: readonly ProjectSection[], sources: ZoneSources): Zones {
  const { pinnedSessionIds, ranks, showPinned, showWork } = sources
  const isPinned = (session: SessionRecord) => isPinnedIn(pinnedSessionIds, session)
  const found = sections.flatMap((section) => {
    const projectId = section.project.id === chatsProjectId ? null : section.project.id
    const items =
      candidates.get(section) ??
      section.roots
        .map((node) => ({ node, projectId, isPinned: isPinned(node.session), isInWork: isSessionInWork(node.session) }))
        .filter((item) => item.isPinned || item.isInWork)
    candidates.set(section, items)
    return items
  })
  found.sort((one, other) => compareSidebarSessions(one.node.session, other.node.session, isPinned, ranks))
  return {
    pinnedItems: found.filter((item) => showPinned && item.isPinned),
    workItems: found.filter((item) => showWork && item.isInWork && !(showPinned && item.isPinned)),
  }
}
