/*
 * Ties a worktree to an issue or pull request. The hook keeps the registered pickers that have an
 * account behind them; the field draws a button for each and mounts the one pressed. The chosen
 * item and the problem belong to the parent, and only the open picker is state of the field.
 */
import { createElement, useState } from 'react'
import { useKnownHosts } from '../../accounts/accounts-store'
import { useLinearWorkspaces } from '../../accounts/linear-workspaces'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import type { LateEntry } from '../../ui/late-entries'
import { worktreeItemPickers, type WorktreeItem } from './worktree-items'

type Picker = LateEntry<ReturnType<typeof worktreeItemPickers.useEntries>[number]['part']>

/** The pickers of the hosts and trackers that somebody is signed in to. */
export function useItemPickers(): readonly Picker[] {
  const hasHost = useKnownHosts()?.some(({ accounts }) => accounts.length > 0) ?? false
  const hasLinear = useLinearWorkspaces().length > 0
  // Whatever id isn't linear counts as a repository host's picker, both here and in the button's
  // label, so another kind of tracker needs a case in both places.
  return worktreeItemPickers.useEntries().filter(({ id }) => (id === 'linear' ? hasLinear : hasHost))
}

type ItemFieldProps = {
  item: WorktreeItem | null
  directory: string
  pickers: readonly Picker[]
  problem: string | false
  onPick(item: WorktreeItem): void
}

/** The issue or pull request that a worktree is made for, and the way to another one. */
export function ItemField({ item, directory, pickers, problem, onPick }: ItemFieldProps) {
  const { t } = useI18n()
  // Picking an item doesn't reset this: the mounted picker stays until it calls onClose. The whole
  // entry is stored, since React would call a bare component function as a state updater.
  const [open, setOpen] = useState<Picker | null>(null)
  return (
    <div className="flex min-w-0 flex-col gap-2">
      {item && (
        <p className="flex min-w-0 flex-col gap-1">
          <span className="text-muted-foreground">{t('session.newWorktree.item.chosen')}</span>
          <bdi className="line-clamp-2 font-medium wrap-anywhere">{item.label}</bdi>
        </p>
      )}
      <div className="flex flex-wrap gap-2">
        {pickers.map((picker) => (
          <Button key={picker.id} type="button" size="sm" variant="outline" onClick={() => setOpen(picker)}>
            {t(picker.id === 'linear' ? 'session.newWorktree.item.linear' : 'session.newWorktree.item.repository')}
          </Button>
        ))}
      </div>
      {problem && (
        <p role="alert" className="text-meta text-error">
          {problem}
        </p>
      )}
      {open && createElement(open.part, { directory, onPick, onClose: () => setOpen(null) })}
    </div>
  )
}
