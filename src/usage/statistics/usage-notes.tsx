/*
 * Writes the small print below the figures: the source first, then one sentence for each kind of
 * gap that occurs.
 */
import type { UsageStats } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import type { TranslationKey } from '../../i18n/translate'

/** Where the figures come from, and what they lack. */
export function UsageNotes({ stats: { total, unread } }: { stats: UsageStats }) {
  const { t } = useI18n()
  // Gives false for a count of 0, which React doesn't draw. The leading space parts the sentence
  // from the one before it, as JSX drops the line breaks between them.
  const note = (count: number, single: TranslationKey, plural: TranslationKey) => {
    return count > 0 && ` ${t(byCount(count, single, plural), { count })}`
  }
  return (
    <p className="text-meta text-muted-foreground">
      {t('usageStats.note.source')}
      {note(total.withoutCost, 'usageStats.note.withoutCostSingle', 'usageStats.note.withoutCostPlural')}
      {note(total.withoutTokens, 'usageStats.note.withoutTokensSingle', 'usageStats.note.withoutTokensPlural')}
      {unread > 0 && <span className="text-warning">{note(unread, 'usageStats.note.unreadSingle', 'usageStats.note.unreadPlural')}</span>}
    </p>
  )
}
