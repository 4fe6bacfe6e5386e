import { useEffect, useRef, useState } from 'react'
import { useLinearWorkspaces } from '../../accounts/linear-workspaces'
import type { LinearIssueSummary } from '../../contract/linear'
import { toast } from '../../ui/toast'
import { type ListMemory, useListBrowser, useSearchWords } from '../browser/use-list-browser'
import { keyOfIssue, loadLinearIssue, useLinearIssues, type LinearFilter } from './linear-issues'

type Choice = {
  /** Null: the one that is in use. */
  workspaceId: string | null
  filter: LinearFilter
}

/** What was looked for last, for the next look on this page. */
let remembered: Choice = { workspaceId: null, filter: { status: 'open', assignee: 'any', priority: 'all' } }

/** The issues of a workspace: which of them show, and which one is highlighted. */
export function useLinearBrowser(memory?: ListMemory<LinearIssueSummary>) {
  const workspaces = useLinearWorkspaces()
  const [choice, setChoice] = useState(remembered)
  const workspace = workspaces.find(({ id }) => id === choice.workspaceId) ?? workspaces.find(({ current }) => current) ?? workspaces[0] ?? null
  const { filter } = choice
  const words = useSearchWords(memory)
  const list = useLinearIssues(workspace && { workspaceId: workspace.id, filter, query: words.settled })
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
    ...browser, workspaces, workspace, filter,
    /** Shows an issue that may not be in the list, unless the user has gone on to another one by then. */
    async openIssue(identifier: string) {
      const before = shown.current
      if (!workspace || !before) return
      const issue = await loadLinearIssue({ workspaceId: workspace.id, identifier }).catch((error: Error) => void toast.error(error.message))
      if (issue && shown.current && keyOfIssue(shown.current) === keyOfIssue(before)) browser.highlight(issue)
    },
    changeFilter: (change: Partial<LinearFilter>) => choose({ ...choice, filter: { ...filter, ...change } }),
    /** Teams are those of one workspace. */
    chooseWorkspace: (workspaceId: string) => choose({ workspaceId, filter: { ...filter, teamId: undefined } }),
  }
}

export type LinearBrowser = ReturnType<typeof useLinearBrowser>
