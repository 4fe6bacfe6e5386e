/*
 * Works out the count on a rail button and the texts that go with it, or null for no badge.
 * Changed files of git are answered first, even while that surface is active; otherwise the
 * notices of the mode count, and those are silent while it is active.
 */
import { byCount } from '../../../i18n/plural-forms'
import type { Translate } from '../../../i18n/translate'
import type { ContextRailSurface } from '../../../shell/context-panel/context-rail'
import type { RailFacts } from '../../../shell/context-panel/rail-facts-store'
import type { RailBadge } from './context-rail-button'

type BadgeFacts = Pick<RailFacts, 'changedFiles' | 'notices'> & { directoryKey: string; label: string; isActive: boolean; t: Translate }

/** The number on a rail button: changed files for git, and what terminals and extensions have to tell while nobody looks at them. */
export function railBadge({ mode }: ContextRailSurface, facts: BadgeFacts): RailBadge | null {
  const { changedFiles, notices, directoryKey, label, isActive, t } = facts
  // A folder without an entry counts as having no changes.
  const files = mode === 'git' ? (changedFiles[directoryKey] ?? 0) : 0
  if (files > 0) {
    return {
      count: files,
      name: t(`contextRail.surface.git.changesCountAria${byCount(files, 'Single', 'Plural')}`, { label, count: files }),
      description: t(`contextRail.surface.git.changesCountTooltip${byCount(files, 'Single', 'Plural')}`, { count: files }),
    }
  }
  // Git without changed files arrives here too. Three notices give a badge of 3 on an inactive
  // surface and none on an active one.
  const count = isActive ? 0 : (notices[mode] ?? 0)
  if (count === 0) return null
  return {
    count,
    name: t(`contextRail.surface.plugin.badgeAria${byCount(count, 'Single', 'Plural')}`, { label, count }),
    description: t(`contextRail.surface.plugin.badgeTooltip${byCount(count, 'Single', 'Plural')}`, { count }),
  }
}
