import { useEffect, useMemo, useState } from 'react'
import type { WantedCommits } from '../../contract/git-history'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { IconButton } from '../../ui/icon-button'
import { SearchInput } from '../../ui/search-input'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { useBranchSwitchStore } from '../branches/branch-switch-store'
import { useCommitWork } from '../changes/commit-store'
import { useConflictsStore } from '../merging/conflicts-store'
import { CommitHistoryList } from './commit-history-list'
import { useForkPoint } from './use-fork-point'
import { useHistory } from './use-history'

type HistoryDialogProps = {
  directory: string
  mode: 'history' | 'graph'
  /** Only the commits that have changed this line. */
  place?: { path: string; line: number }
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** "history": the commits of the current branch. "graph": those of all branches, and what can be done with them. */
export function HistoryDialog({ directory, mode, place, open, onOpenChange }: HistoryDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="h-[85dvh] max-w-5xl gap-0 overflow-hidden p-0">
        <History key={mode} directory={normalizePath(directory)} {...{ mode, place }} onDone={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

function History({ directory, mode, place, onDone }: Omit<HistoryDialogProps, 'open' | 'onOpenChange'> & { onDone: () => void }) {
  const { t } = useI18n()
  const [needed, setNeeded] = useState(0)
  const [query, setQuery] = useState('')
  const text = useDebouncedValue(query.trim(), 250)
  const [path, line] = [place?.path, place?.line]
  const wanted = useMemo((): WantedCommits | undefined => (path && line ? { path, line } : text ? { text } : undefined), [path, line, text])
  const history = useHistory(directory, mode === 'graph', needed, null, wanted)
  const forkPoint = useForkPoint(directory, mode === 'history' && !wanted ? history.rows : null)
  // Something was begun here that has questions of its own.
  const hasQuestion = useConflictsStore((state) => state.directory === directory)
  const isBlocked = useBranchSwitchStore(({ switches }) => switches.get(directory)?.isBlocked ?? false)
  const { amended } = useCommitWork(directory)
  const [amendedBefore] = useState(amended)
  const isAmending = amended !== null && amended !== amendedBefore
  useEffect(() => {
    if (hasQuestion || isBlocked || isAmending) onDone()
  }, [hasQuestion, isBlocked, isAmending, onDone])
  const { total, isLoading, refresh } = history
  return (
    <>
      <header className="flex h-13 shrink-0 items-center gap-2 border-b ps-4 pe-12">
        <DialogTitle className="truncate px-0 text-ui">
          {place
            ? t('gitView.history.lineTitle', { name: pathBaseName(place.path), line: place.line })
            : t(mode === 'graph' ? 'gitView.graph.title' : 'gitView.history.title')}
        </DialogTitle>
        {total > 0 && (
          <span className="text-meta whitespace-nowrap text-muted-foreground">
            {total === 1 ? t('gitView.history.countSingle') : t('gitView.history.count', { count: total.toLocaleString() })}
          </span>
        )}
        <span className="flex-1" />
        {!place && (
          <SearchInput inputSize="compact" className="w-72 shrink" value={query} label={t('gitView.history.search')} onValueChange={setQuery} />
        )}
        <IconButton
          icon="refresh"
          label={t('gitView.history.refresh')}
          disabled={isLoading}
          iconClassName={isLoading ? 'animate-spin' : undefined}
          onClick={refresh}
        />
      </header>
      <CommitHistoryList
        directory={directory}
        history={history}
        hasGraph={mode === 'graph'}
        forkPoint={forkPoint}
        emptyText={place ? t('gitView.history.lineNotCommitted') : wanted && t('gitView.history.notFound')}
        onNeed={(count) => setNeeded((known) => Math.max(known, count))}
      />
    </>
  )
}
