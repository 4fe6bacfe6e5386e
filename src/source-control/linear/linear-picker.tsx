import { useI18n } from '../../i18n/i18n-provider'
import type { AttachTarget } from '../../shell/chat/attachables'
import { linkLinearIssues } from '../attaching/link-items'
import { PickerFrame } from '../picker/picker-frame'
import { LinearHead } from './linear-head'
import { LinearIssueView } from './linear-issue-view'
import { describeIssue } from './linear-looks'
import { useLinearBrowser } from './use-linear-browser'

/** Issues of Linear for the next message. */
export function LinearPicker({ target }: { target: AttachTarget }) {
  const { t } = useI18n()
  const browser = useLinearBrowser()
  const { highlighted, workspace } = browser
  return (
    <PickerFrame
      browser={browser}
      describe={describeIssue}
      emptyText={t('references.picker.empty.issues')}
      title={t('linear.attachTitle')}
      head={<LinearHead browser={browser} />}
      preview={highlighted && workspace && <LinearIssueView key={`${workspace.id} ${highlighted.identifier}`} issue={highlighted} workspaceId={workspace.id} onOpen={(identifier) => void browser.openIssue(identifier)} />}
      onAttach={(issues) => workspace && linkLinearIssues(target, workspace.id, issues)}
    />
  )
}
