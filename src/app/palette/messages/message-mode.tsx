/*
 * Runs the palette while it searches messages alone. What is typed comes from the parent, while
 * scope and author live here and are lost when this mode is left. Together they form one query for
 * `useMessageHits`, whose state feeds the list and the notice. After rendering, the parent is told
 * which row comes first, so that it can keep its highlighted row in step with the hits.
 */
import { useEffect, useMemo, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { normalizePath } from '../../../lib/paths'
import { useProjectsStore, type ProjectRecord } from '../../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import type { MessageQuery, MessageSearch } from '../../../shell/message-search'
import { useUIStore } from '../../../shell/ui-store'
import { CommandList } from '../../../ui/popups/command'
import { toast } from '../../../ui/toast'
import { useDebouncedValue } from '../../../ui/use-debounced-value'
import { FilterBar, type Author, type Scope } from './filter-bar'
import { MessageList, MessageNotice } from './message-list'
import { messageValue } from './message-row'
import { useMessageHits } from './use-message-hits'

const pageSize = 30

type MessageModeProps = {
  search: MessageSearch
  query: string
  onBack: () => void
  /** Told of the first hit, and whether it answers what is typed by now. */
  onFirstRow: (value: string, isKnown: boolean) => void
  onChoose: (run: () => unknown) => void
}

/** The palette when it searches nothing but messages. */
export function MessageMode({ search, query, onBack, onFirstRow, onChoose }: MessageModeProps) {
  const { t } = useI18n()
  const [scope, setScope] = useState<Scope>('all')
  const [author, setAuthor] = useState<Author>('any')
  const hasReasoning = useUIStore((state) => state.messageSearchReasoning)
  const project = useProjectsStore((state) => state.getActiveProject())
  // Null stands for no limit, so without an active project the scope "project" searches all
  // folders too.
  const directories = useProjectDirectories(scope === 'project' ? project : null)
  // Waits until typing has paused for 150 ms, so that not each letter starts a search.
  const searched = useDebouncedValue(query, 150)
  const { state, loadMore } = useMessageHits(search, {
    query: searched,
    limit: pageSize,
    directories,
    order: 'desc',
    ...describeAuthor(author, hasReasoning),
  })
  // False as long as the hits belong to older words: with "form" typed and "for" still being
  // searched, the first row is known to be out of date.
  const isKnown = searched === query && state.status !== 'loading'
  // After "Show more" this is the first hit of the new page: with 30 hits held before, `pageStart`
  // is 30 and `hits[30]` is meant. If that page brought none, there is no such hit and the value
  // told is empty.
  const first = state.hits[state.pageStart ?? 0]
  // Without a list of dependencies this runs after each render, so `onFirstRow` must bear being
  // told the same again.
  useEffect(() => onFirstRow(first ? messageValue(first) : '', isKnown))
  const label = t('commandPalette.messages.showMore')
  // A failed page leaves the hits as they are; only a toast tells of it.
  const showMore = () => void loadMore().catch((error: unknown) => toast.failure(label, error))
  return (
    <>
      <FilterBar
        scope={scope}
        onScopeChange={setScope}
        hasProject={project !== null}
        author={author}
        onAuthorChange={setAuthor}
        hasReasoning={hasReasoning}
        onBack={onBack}
      />
      <CommandList label={t('commandPalette.group.messages')}>
        <MessageList search={search} state={state} more={state.next ? { label, onSelect: showMore } : undefined} onChoose={onChoose} />
      </CommandList>
      <MessageNotice state={state} />
    </>
  )
}

/**
 * For "any" no role is sent, and the setting decides about reasoning. A chosen author decides by
 * itself: "user" gives `includeReasoning: false` even where the setting is on.
 */
function describeAuthor(author: Author, hasReasoning: boolean): Pick<MessageQuery, 'role' | 'includeReasoning'> {
  return author === 'any' ? { includeReasoning: hasReasoning } : { role: author, includeReasoning: author === 'reasoning' }
}

/** The project's folder and its worktrees. Nothing: messages of all folders count. */
function useProjectDirectories(project: ProjectRecord | null): readonly string[] | undefined {
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  return useMemo(() => {
    if (!project) return undefined
    const root = normalizePath(project.path)
    // The worktrees of all projects are put together and then picked by their project's folder.
    // Both sides are normalized, as two spellings of one path would not be equal.
    const own = [...worktrees.values()].flat().filter(({ projectDirectory }) => normalizePath(projectDirectory) === root)
    // The set drops a worktree that is the root itself, so no folder is sent twice.
    return [...new Set([root, ...own.map(({ path }) => normalizePath(path))])]
  }, [project, worktrees])
}
