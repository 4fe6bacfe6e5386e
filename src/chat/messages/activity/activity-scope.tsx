import { createContext, type ReactNode, useMemo } from 'react'

// How a turn's activity group tells the messages in it what to leave out or fold away.

/** The first `rows` activity rows of this message are left out. */
export const ActivityRowSkipContext = createContext<{ messageId: string; rows: number } | null>(null)

export type FinalAnswerActivity = {
  messageId: string
  expanded: boolean
  /** The id of the element that folds. */
  contentId: string
  /** The turn has ended just now. */
  animateCollapse: boolean
}

export const FinalAnswerActivityContext = createContext<FinalAnswerActivity | null>(null)

/** The parts that the group shows itself, where they are never folded away. */
export const ActivityPageIdsContext = createContext<ReadonlySet<string>>(new Set())

type ActivityScopeProps = Omit<FinalAnswerActivity, 'messageId'> & {
  firstMessageId?: string
  skippedRows: number
  finalMessageId?: string
  /** One a line. */
  pageIds: string
  children: ReactNode
}

/** Takes only plain values: a turn is a new record whenever its answer grows, and that must wake none of its other messages. */
export function ActivityScope(props: ActivityScopeProps) {
  const { firstMessageId, skippedRows, finalMessageId, expanded, contentId, animateCollapse, pageIds, children } = props
  const skip = useMemo(
    () => (firstMessageId && skippedRows > 0 ? { messageId: firstMessageId, rows: skippedRows } : null),
    [firstMessageId, skippedRows],
  )
  const final = useMemo(
    () => (finalMessageId ? { messageId: finalMessageId, expanded, contentId, animateCollapse } : null),
    [finalMessageId, expanded, contentId, animateCollapse],
  )
  const pages = useMemo(() => new Set(pageIds.split('\n')), [pageIds])
  return (
    <ActivityPageIdsContext value={pages}>
      <ActivityRowSkipContext value={skip}>
        <FinalAnswerActivityContext value={final}>{children}</FinalAnswerActivityContext>
      </ActivityRowSkipContext>
    </ActivityPageIdsContext>
  )
}
