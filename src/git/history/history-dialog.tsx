import { useEffect, useMemo, useState, type KeyboardEvent } from 'react'
import type { WantedCommits } from '../../contract/git-history'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { PanelNotice } from '../../ui/panel-notice'
import { SearchInput } from '../../ui/search-input'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { useBranchSwitchStore } from '../branches/branch-switch-store'
import { useCommitWork } from '../changes/commit-store'
import { useConflictsStore } from '../merging/conflicts-store'
import { useGitStore } from '../state/git-store'
import { CommitHistoryList } from './commit-history-list'
import { useForkPoint } from './use-fork-point'
import { useHistory } from './use-history'

/** `lineOnDisk`: its number there, 0 when it isn't saved yet. */
export type LinePlace = { path: string; line: number; lineOnDisk: number }

type HistoryDialogProps = {
  directory: string
  mode: 'history' | 'graph'
  /** Only the commits that have changed this line. */
  place?: LinePlace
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

/** From the search field. */
function goToCommits(event: KeyboardEvent<HTMLElement>): void {
  if (isImeComposing(event)) return
  const commit = event.key === 'ArrowDown' && event.currentTarget.closest('[role="dialog"]')?.querySelector<HTMLElement>('[data-commit]')
  if (!commit) return
  event.preventDefault()
  commit.focus()
}

function History({ directory, mode, place, onDone }: Omit<HistoryDialogProps, 'open' | 'onOpenChange'> & { onDone: () => void }) {
  const { t } = useI18n()
  const [needed, setNeeded] = useState(0)
  const [query, setQuery] = useState('')
  const typed = query.trim()
  const settled = useDebouncedValue(typed, 250)
  // Whoever clears the field waits for nothing.
  const text = typed && settled
  const [path, line] = [place?.path, place?.lineOnDisk ?? 0]
  const wanted = useMemo((): WantedCommits | undefined => (path ? { path, line } : text ? { text } : undefined), [path, line, text])
  const refs = useGitStore(({ directories }) => directories.get(directory)?.status?.refs)
  // A search would begin again with each commit of an agent, and never end.
  const history = useHistory(directory, mode === 'graph', needed, wanted ? undefined : refs, wanted)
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
  const isTyping = typed !== text
  // The number of those that were wanted before would be taken for the answer.
  const isCounted = total > 0 && !history.isFormer && !isTyping
  return (
    <>
      {/* On a phone the search has a line of its own. */}
      <header className="mv-touch-buttons flex min-h-13 shrink-0 items-center gap-2 border-b ps-4 pe-12 max-sm:flex-wrap max-sm:gap-y-1 max-sm:pt-1.5 max-sm:pb-2">
        <DialogTitle className={`px-0 text-ui max-sm:leading-10 ${place ? 'truncate' : 'shrink-0'}`}>
          {place
            ? t('gitView.history.lineTitle', { name: pathBaseName(place.path), line: place.line })
            : t(mode === 'graph' ? 'gitView.graph.title' : 'gitView.history.title')}
        </DialogTitle>
        <span role="status" className="min-w-0 shrink-3 truncate text-meta whitespace-nowrap text-muted-foreground">
          {[
            isCounted && (total === 1 ? t('gitView.history.countSingle') : t('gitView.history.count', { count: total.toLocaleString() })),
            typed && (isTyping || isLoading) && t(isCounted ? 'gitView.history.searchingLines' : 'gitView.history.searching'),
          ].filter(Boolean).join(' · ')}
        </span>
        <span className="flex-1" />
        {!place && (
          <SearchInput inputSize="compact" className="w-84 shrink max-sm:order-last max-sm:-me-9 max-sm:shrink-0 max-sm:grow max-sm:basis-full" value={query} label={t('gitView.history.search')} onValueChange={setQuery} onKeyDown={goToCommits} />
        )}
        <IconButton
          icon="refresh"
          label={t('gitView.history.refresh')}
          disabled={isLoading}
          iconClassName={isLoading ? 'animate-spin' : undefined}
          onClick={refresh}
        />
      </header>
      {history.comparedCount !== undefined && !isTyping && (
        <PanelNotice role="status">
          {history.comparedCount === 0
            ? t('gitView.history.comparedNone')
            : t('gitView.history.comparedSome', { count: history.comparedCount.toLocaleString() })}
        </PanelNotice>
      )}
      <CommitHistoryList
        directory={directory}
        history={isTyping ? { ...history, isFormer: true } : history}
        hasGraph={mode === 'graph'}
        forkPoint={forkPoint}
        isOpenAtFirst={place !== undefined}
        emptyText={place ? t('gitView.history.lineNotCommitted') : wanted && t('gitView.history.notFound')}
        onNeed={(count) => setNeeded((known) => Math.max(known, count))}
      />
    </>
  )
}
