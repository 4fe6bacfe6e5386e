import { memo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useKeptState } from '../../kit/use-kept-state'
import { CommitHistoryList } from '../history/commit-history-list'
import { useHistory } from '../history/use-history'

/** The commits of all branches, in the room that the changes leave. `refs` is another text when they have changed. */
export const RecentHistory = memo(function RecentHistory({ directory, refs }: { directory: string; refs: string | undefined }) {
  const { t } = useI18n()
  const [needed, setNeeded] = useState(0)
  const openedState = useKeptState<ReadonlySet<string>>(`opened-commits ${directory}`, new Set())
  const history = useHistory(directory, true, needed, refs)
  return (
    // Below hundreds of changes its last commits still show.
    <section className="flex min-h-[14%] flex-[1_1_8rem] flex-col overflow-hidden border-t">
      <h2 className="shrink-0 px-3 py-1.5 font-medium text-muted-foreground">{t('gitView.history.allBranches')}</h2>
      <CommitHistoryList
        directory={directory}
        history={history}
        hasGraph
        openedState={openedState}
        onNeed={(count) => setNeeded((known) => Math.max(known, count))}
      />
    </section>
  )
})
