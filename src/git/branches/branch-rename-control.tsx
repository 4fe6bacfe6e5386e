/*
 * Shows the current branch with an edit button and, once that is pressed, a field for a new name
 * in its place. Which of the two appears hangs on one state, the text: null shows the name, a
 * string shows the field. Saving sends the normalised name, waits for the git state and then sets
 * the text back to null. A failure leaves the field open.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { toast } from '../../ui/toast'
import { renameBranch } from '../api/branches-api'
import { untilRefreshed } from '../state/git-state'
import { normalizeBranchName } from './branch-name'

/** The branch of a worktree, and a way to call it something else. */
export function BranchRenameControl({ directory, branch }: { directory: string; branch: string }) {
  const { t } = useI18n()
  /** Null: nobody is renaming it. */
  const [text, setText] = useState<string | null>(null)
  const [isSaving, setSaving] = useState(false)
  // Worked out anew at each render, while the field keeps the text as typed: "fix the login" stays
  // there but is saved as "fix-the-login". An empty result disables the save button.
  const name = normalizeBranchName(text ?? '')
  const save = async () => {
    // Enter comes here without passing the button, so the button's conditions are checked again.
    if (!name || isSaving) return
    if (name === branch) return setText(null)
    setSaving(true)
    try {
      await renameBranch(directory, branch, name)
      // The name outside the field comes from the props, so closing before this wait is over could
      // show the old one for a moment.
      await untilRefreshed(directory)
      setText(null)
    } catch (error) {
      // The text is not touched here, so the typed name is still there for another try.
      toast.failure(t('gitView.branch.renameFailed'), error)
    }
    setSaving(false)
  }
  if (text === null) {
    return (
      <span className="flex min-w-0 items-center gap-1.5 ps-2">
        <Icon name="git-branch" className="shrink-0 text-muted-foreground" />
        <bdi className="truncate font-medium" title={branch}>
          {branch}
        </bdi>
        <IconButton icon="edit" label={t('gitView.branch.renameTitle')} onClick={() => setText(branch)} />
      </span>
    )
  }
  return (
    <span className="flex min-w-0 flex-1 items-center gap-1">
      <Input
        autoFocus
        inputSize="compact"
        value={text}
        disabled={isSaving}
        aria-label={t('gitView.branch.newBranchPlaceholder')}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // While an input method is composing, Enter and Escape belong to it and must neither
          // save nor cancel.
          if (isImeComposing(event)) return
          if (event.key === 'Enter') void save()
          if (event.key === 'Escape') setText(null)
        }}
      />
      <IconButton
        icon={isSaving ? 'loader-4' : 'check'}
        iconClassName={isSaving ? 'animate-spin' : undefined}
        label={t(isSaving ? 'gitView.branch.renameSaving' : 'gitView.branch.renameSave')}
        disabled={!name || isSaving}
        onClick={() => void save()}
      />
      <IconButton icon="close" label={t('gitView.branch.renameCancel')} disabled={isSaving} onClick={() => setText(null)} />
    </span>
  )
}
