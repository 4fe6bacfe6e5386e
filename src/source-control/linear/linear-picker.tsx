/*
 * Puts the browser of Linear issues into the shared picker frame, for two purposes. Attaching
 * links the picked issues to a chat at once; choosing for a worktree hands the caller a label, a
 * wish and a function that does the linking later. Both go through IssuePicker, where
 * useLinearBrowser supplies the list, the filter and the highlighted issue to the head, the list
 * and the preview alike.
 */
import type { WorktreeItemPickerProps } from '../../git/worktrees/worktree-items'
import { useI18n } from '../../i18n/i18n-provider'
import type { AttachTarget } from '../../shell/chat/attachables'
import { wishForIssue } from '../actions/worktree-wish'
import { giveToDraft } from '../attaching/give-to-draft'
import { linkLinearIssues } from '../attaching/link-items'
import { closePicker } from '../picker/open-picker'
import { PickerFrame } from '../picker/picker-frame'
import { LinearHead } from './linear-head'
import { LinearIssueView } from './linear-issue-view'
import { keyOfIssue, type PlacedIssue } from './linear-issues'
import { describeIssue } from './linear-looks'
import { useLinearBrowser } from './use-linear-browser'

/** Issues of Linear for the next message. */
export function LinearPicker({ target }: { target: AttachTarget }) {
  const { t } = useI18n()
  return <IssuePicker title={t('linear.attachTitle')} onPick={(issues) => linkLinearIssues(target, issues)} onClose={closePicker} />
}

/** The issue of Linear that a worktree is made for. */
export function WorktreeIssuePicker({ onPick, onClose }: WorktreeItemPickerProps) {
  const { t } = useI18n()
  // The frame hands over a list in single mode too, so the first entry is taken. Without one,
  // nothing is reported.
  const pick = ([issue]: readonly PlacedIssue[]) =>
    issue &&
    onPick({
      label: `${issue.identifier} ${issue.title}`,
      wish: wishForIssue(issue.identifier.toLowerCase(), issue.title),
      // Picking alone links nothing. The issue reaches a draft only when the caller runs this
      // function.
      link: () => giveToDraft((draft) => linkLinearIssues(draft, [issue])),
    })
  return <IssuePicker title={t('linear.worktreeTitle')} isSingle onPick={pick} onClose={onClose} />
}

type IssuePickerProps = { title: string; isSingle?: boolean; onPick(issues: readonly PlacedIssue[]): void; onClose(): void }

function IssuePicker({ title, isSingle, onPick, onClose }: IssuePickerProps) {
  const { t } = useI18n()
  const browser = useLinearBrowser()
  const { highlighted } = browser
  // The preview is keyed by workspace and identifier, so another issue mounts a fresh view and
  // inherits no local state. Its workspace comes from the issue itself and not from the filter.
  return (
    <PickerFrame
      browser={browser}
      describe={describeIssue}
      emptyText={t('references.picker.empty.issues')}
      title={title}
      head={<LinearHead browser={browser} />}
      preview={
        highlighted && (
          <LinearIssueView
            key={keyOfIssue(highlighted)}
            issue={highlighted}
            workspaceId={highlighted.workspaceId}
            onOpen={(identifier) => void browser.openIssue(identifier)}
          />
        )
      }
      onAttach={onPick}
      onClose={onClose}
      isSingle={isSingle}
    />
  )
}
