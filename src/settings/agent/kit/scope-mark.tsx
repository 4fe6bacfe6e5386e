import { useI18n } from '../../../i18n/i18n-provider'
import { ScopeChip } from '../../../ui/badges'

/** Whose an item is, where it isn't simply the user's. Without a scope it came with OpenCode. */
export function ScopeMark({ scope }: { scope: 'user' | 'global' | 'project' | undefined }) {
  const { t } = useI18n()
  if (scope === 'user' || scope === 'global') return null
  return <ScopeChip>{t(`settings.item.badge.${scope ?? 'builtIn'}`)}</ScopeChip>
}
