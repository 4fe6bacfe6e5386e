import type { Translate } from '../../../i18n/translate'
import type { ContextRailSurface } from '../../../shell/context-panel/context-rail'
import type { RailFacts } from '../../../shell/context-panel/rail-facts-store'
import type { RailBadge } from './context-rail-button'

type BadgeFacts = Pick<RailFacts, 'changedFiles' | 'notices'> & { directoryKey: string; label: string; isActive: boolean; t: Translate }

/** The number on a rail button: changed files for git, and what terminals and extensions have to tell while nobody looks at them. */
export function railBadge({ mode }: ContextRailSurface, facts: BadgeFacts): RailBadge | null {
  const { changedFiles, notices, directoryKey, label, isActive, t } = facts
  const files = mode === 'git' ? (changedFiles[directoryKey] ?? 0) : 0
  if (files > 0) {
    const isSingle = files === 1
    return {
      count: files,
      name: t(`contextRail.surface.git.changesCountAria${isSingle ? 'Single' : 'Plural'}`, { label, count: files }),
      description: t(`contextRail.surface.git.changesCountTooltip${isSingle ? 'Single' : 'Plural'}`, { count: files }),
    }
  }
  const count = isActive ? 0 : (notices[mode] ?? 0)
  if (count === 0) return null
  const isSingle = count === 1
  return {
    count,
    name: t(`contextRail.surface.plugin.badgeAria${isSingle ? 'Single' : 'Plural'}`, { label, count }),
    description: t(`contextRail.surface.plugin.badgeTooltip${isSingle ? 'Single' : 'Plural'}`, { count }),
  }
}
