/*
 * Shows the issues of a Linear workspace as a list together with the highlighted one. A single
 * `browser` object connects them: the head changes its search and filter, the list shows the
 * result, and a link in the issue view goes through its `openIssue`. After a change of state the
 * view has the list reloaded.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { ListAndItem } from '../board/list-and-item'
import { createListMemory } from '../browser/use-list-browser'
import { LinearHead } from './linear-head'
import { LinearIssueView } from './linear-issue-view'
import { keyOfIssue, type PlacedIssue } from './linear-issues'
import { describeIssue } from './linear-looks'
import { useLinearBrowser } from './use-linear-browser'

/**
 * Lives outside the component, so query and choice outlast its unmounting.
 */
const memory = createListMemory<PlacedIssue>()

/** The issues of a workspace at Linear. */
export function LinearBoard({ usualProject }: { usualProject: ProjectRecord | null }) {
  const { t } = useI18n()
  const browser = useLinearBrowser(memory)
  const { highlighted, list } = browser
  return (
    <ListAndItem
      browser={browser}
      describe={describeIssue}
      emptyText={t('references.picker.empty.issues')}
      head={<LinearHead browser={browser} />}
      backLabel={t('sourceBoard.allIssues')}
    >
      {highlighted && (
        <LinearIssueView
          key={keyOfIssue(highlighted)}
          issue={highlighted}
          workspaceId={highlighted.workspaceId}
          usualProject={usualProject}
          onOpen={(identifier) => void browser.openIssue(identifier)}
          onChanged={() => void list.reload()}
        />
      )}
    </ListAndItem>
  )
}

// The chosen issue belongs to the runtime that is being left.
registerRuntimeReset('caches', () => memory.set({ query: '', chosen: null }))
