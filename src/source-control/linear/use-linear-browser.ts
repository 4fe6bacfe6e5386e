import { useEffect, useRef, useState } from 'react'
import { useLinearWorkspaces } from '../../accounts/linear-workspaces'
import { explainFailure } from '../../sessions/describe-failure'
import { toast } from '../../ui/toast'
import { type ListMemory, useListBrowser, useSearchWords } from '../browser/use-list-browser'
import { keyOfIssue, loadLinearIssue, useLinearIssues, useLinearMapping, type LinearFilter, type PlacedIssue } from './linear-issues'

type Choice = {
  /** Null: the one that is in use. */
  workspaceId: string | null
  filter: LinearFilter
}

/** What was looked for last, for the next look on this page. */
let remembered: Choice = { workspaceId: null, filter: { status: 'open', assignee: 'any', priority: 'all' } }

/** The issues of a workspace: which of them show, and which one is highlighted. */
export function useLinearBrowser(memory?: ListMemory<PlacedIssue>) {
  const workspaces = useLinearWorkspaces()
  const [choice, setChoice] = useState(remembered)
  const workspace =
    workspaces.find(({ id }) => id === choice.workspaceId) ?? workspaces.find(({ current }) => current) ?? workspaces[0] ?? null
  const mapping = useLinearMapping(workspace && { workspaceId: workspace.id })
  const { teamId } = choice.filter
  // The team may be one of the workspace that was in use before.
  const isForeign = mapping.value !== undefined && !mapping.value.teams.some(({ id }) => id === teamId)
  const isTeamKnown = !teamId || mapping.value !== undefined || mapping.failure !== undefined
  const filter = isForeign ? { ...choice.filter, teamId: undefined } : choice.filter
  const words = useSearchWords(memory)
  const list = useLinearIssues(workspace && isTeamKnown ? { workspaceId: workspace.id, filter, query: words.settled } : null)
  const browser = useListBrowser({ words, list, keyOf: keyOfIssue, memory })
  const shown = useRef(browser.highlighted)
  useEffect(() => {
    shown.current = browser.highlighted
  })
  const choose = (next: Choice) => {
    remembered = next
    setChoice(next)
    browser.highlight(null)
  }
  return {
    ...browser,
    workspaces,
    workspace,
    filter,
    /** Shows an issue that may not be in the list, unless the user has gone on to another one by then. */
    async openIssue(identifier: string) {
      const before = shown.current
      if (!before) return
      const { workspaceId } = before
      const issue = await loadLinearIssue({ workspaceId, identifier }).catch((error: unknown) => void toast.error(explainFailure(error)))
      if (issue && shown.current && keyOfIssue(shown.current) === keyOfIssue(before)) browser.highlight({ ...issue, workspaceId })
    },
    changeFilter: (change: Partial<LinearFilter>) => choose({ ...choice, filter: { ...filter, ...change } }),
    /** Teams are those of one workspace. */
    chooseWorkspace: (workspaceId: string) => choose({ workspaceId, filter: { ...filter, teamId: undefined } }),
  }
}

export type LinearBrowser = ReturnType<typeof useLinearBrowser>
