/*
 * Shows the commit history in a dialog, either of the current branch or as a graph of all
 * branches. The list reports how many rows it wants to show, that number drives the reading in
 * useHistory, and the rows come back down to the list. The dialog also watches the stores for
 * conflicts, branch switches and amending, and closes itself when one of them needs the user
 * elsewhere.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { normalizePath } from '../../lib/paths'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { IconButton } from '../../ui/icon-button'
import { useBranchSwitchStore } from '../branches/branch-switch-store'
import { useCommitWork } from '../changes/commit-store'
import { useConflictsStore } from '../merging/conflicts-store'
import { useGitStore } from '../state/git-store'
import { CommitHistoryList } from './commit-history-list'
import { useForkPoint } from './use-fork-point'
import { useHistory } from './use-history'

type HistoryDialogProps = {
  directory: string
  mode: 'history' | 'graph'
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** "history": the commits of the current branch. "graph": those of all branches, and what can be done with them. */
export function HistoryDialog({ directory, mode, open, onOpenChange }: HistoryDialogProps) {
  // The key mounts the content anew when the mode changes, so opened rows and the number of needed
  // rows don't carry over from one list to the other. The directory is normalized here because the
  // stores are asked by it and useHistory compares it with normalized paths.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="h-[85dvh] max-w-5xl gap-0 overflow-hidden p-0">
        <History key={mode} directory={normalizePath(directory)} mode={mode} onDone={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

function History({ directory, mode, onDone }: Omit<HistoryDialogProps, 'open' | 'onOpenChange'> & { onDone: () => void }) {
  const { t } = useI18n()
  // Only grows, since onNeed takes the larger number: scrolling back up asks for nothing and drops
  // nothing.
  const [needed, setNeeded] = useState(0)
  // The whole pair of value and setter, which the list gets as one prop.
  const openedState = useState<ReadonlySet<string>>(new Set())
  // Undefined until the status has been read. When this text changes, useHistory reads the list
  // again.
  const refs = useGitStore(({ directories }) => directories.get(directory)?.status?.refs)
  const history = useHistory(directory, mode === 'graph', needed, refs)
  // A hook can't be left out for the graph, so it gets null there: it then reads no log and finds
  // no fork point.
  const forkPoint = useForkPoint(directory, mode === 'history' ? history.rows : null)
  // Something was begun here that has questions of its own.
  const hasQuestion = useConflictsStore((state) => state.directory === directory)
  const isBlocked = useBranchSwitchStore(({ switches }) => switches.get(directory)?.isBlocked ?? false)
  const { amended } = useCommitWork(directory)
  // What was being amended when the dialog opened. The state is never set again, so an amend begun
  // earlier doesn't close the dialog, and only a different one begun since does.
  const [amendedBefore] = useState(amended)
  const isAmending = amended !== null && amended !== amendedBefore
  // A conflict or a blocked switch counts even if it was there before the dialog opened; only for
  // amending is the earlier state compared.
  useEffect(() => {
    if (hasQuestion || isBlocked || isAmending) onDone()
  }, [hasQuestion, isBlocked, isAmending, onDone])
  const { total, isLoading, refresh } = history
  return (
    <>
      <header className="mv-touch-buttons flex min-h-13 shrink-0 items-center gap-2 border-b ps-4 pe-12">
        <DialogTitle className="truncate px-0 text-ui">{t(mode === 'graph' ? 'gitView.graph.title' : 'gitView.history.title')}</DialogTitle>
        {total > 0 && (
          <span className="text-meta whitespace-nowrap text-muted-foreground">
            {t(byCount(total, 'gitView.history.countSingle', 'gitView.history.count'), { count: total })}
          </span>
        )}
        <span className="flex-1" />
        <IconButton
          icon="refresh"
          label={t('gitView.history.refresh')}
          // Disabled it would drop the focus.
          aria-disabled={isLoading || undefined}
          iconClassName={isLoading ? 'animate-spin' : undefined}
          onClick={refresh}
        />
      </header>
      <CommitHistoryList
        directory={directory}
        history={history}
        hasGraph={mode === 'graph'}
        forkPoint={forkPoint}
        openedState={openedState}
        onNeed={(count) => setNeeded((known) => Math.max(known, count))}
      />
    </>
  )
}
