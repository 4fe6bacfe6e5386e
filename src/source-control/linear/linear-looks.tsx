/*
 * Turns a Linear issue into the row content that a list draws. describeIssue picks icon and color
 * by the type of the issue's state, words the priority through priorityKey, and gathers the other
 * facts in one fragment. Nothing here holds state or uses a hook: the translate function comes in
 * as an argument, so rows can be described inside loops.
 */
import type { LinearIssueSummary, LinearState } from '../../contract/linear'
import type { Translate, TranslationKey } from '../../i18n/translate'
import type { IconName } from '../../ui/icons/icon'
import type { RowContent } from '../browser/item-list'
import { ItemTime, LabelChips } from '../items/item-parts'

/**
 * `satisfies` makes a state type without an entry a compile error, while `as const` keeps the
 * literal icon names.
 */
export const looks = {
  triage: { icon: 'question', color: 'text-warning' },
  backlog: { icon: 'checkbox-blank-circle', color: 'text-faint-foreground' },
  unstarted: { icon: 'checkbox-blank-circle', color: 'text-muted-foreground' },
  started: { icon: 'record-circle', color: 'text-warning' },
  completed: { icon: 'checkbox-circle', color: 'text-pr-merged' },
  canceled: { icon: 'close-circle', color: 'text-muted-foreground' },
  duplicate: { icon: 'close-circle', color: 'text-muted-foreground' },
} as const satisfies Record<LinearState['type'], { icon: IconName; color: string }>

/**
 * The position in this list is the number that Linear sends, so the order must stay: 2 gives
 * `linear.priority.high`. A number past the end, such as 5, falls back to `none`.
 */
const priorities = ['none', 'urgent', 'high', 'medium', 'low'] as const

/** Linear counts from 1, the most urgent. 0: none was given. */
export const priorityKey = (priority: number): TranslationKey => `linear.priority.${priorities[priority] ?? 'none'}`

/** An issue as lists show it. */
export function describeIssue(
  { identifier, title, state, priority, assignee, updatedAt, labels, parent, subIssueProgress }: LinearIssueSummary,
  t: Translate,
): RowContent {
  // With 3 done, a total of 50 and `more` set, the row reads "3/50+".
  const { done, total, more } = subIssueProgress
  const facts = (
    <>
      <span>{identifier}</span>
      {parent && (
        <span className="min-w-0 truncate" title={`${parent.identifier} ${parent.title}`}>
          {t('linear.partOf')} <bdi>{parent.title}</bdi>
        </span>
      )}
      {priority > 0 && <span className={priority === 1 ? 'text-error' : undefined}>{t(priorityKey(priority))}</span>}
      {assignee && <bdi className="max-w-28 shrink-0 truncate">{assignee.displayName}</bdi>}
      <ItemTime time={updatedAt} />
      {total > 0 && (
        <span title={t('linear.parts')}>
          {done}/{total}
          {more && '+'}
        </span>
      )}
      <LabelChips labels={labels} max={2} />
    </>
  )
  return { ...looks[state.type], state: state.name, title, facts }
}
