/*
 * Connects one listed account to the server calls for using and removing it, and leaves the
 * drawing to `AccountEntry`. Both calls run through `change`, which holds the busy state and turns
 * a failure into a toast. Removing asks the user first, naming the repositories listed with the
 * account.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { explainFailure } from '../../sessions/describe-failure'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { accountLabel, callAboutAccounts, hostNameOf, type ListedAccount } from '../accounts-store'
import { AccountEntry } from './account-entry'

type AccountRowProps = {
  /**
   * The account together with the fields that say where it belongs; the row takes them apart again
   * for its calls.
   */
  listed: ListedAccount
  /** The account's host has no other one to choose from. */
  isAlone: boolean
  onSignIn: () => void
}

export function AccountRow({ listed, isAlone, onSignIn }: AccountRowProps) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const [isBusy, setBusy] = useState(false)
  // What is left without `account` becomes the body of both calls, so a field added to
  // `ListedAccount` beside it is sent along as well.
  const { account, ...reference } = listed
  const { user, status, current, repositories, source } = account
  const host = hostNameOf(listed)
  const label = accountLabel(listed, account)

  const change = async (method: 'POST' | 'DELETE', path: string) => {
    setBusy(true)
    // The rejection is caught here, so the line after it runs in either case and the row does not
    // stay busy.
    await callAboutAccounts(listed, path, { method, body: reference }).catch((error: unknown) => toast.error(explainFailure(error)))
    setBusy(false)
  }
  const remove = async () => {
    const bound = repositories.map((path) => formatPathForDisplay(path, home))
    // With two bound repositories this gives five lines: the heading, two paths, an empty line and
    // the general message. With none, just the general message is left.
    const message = [
      ...(bound.length > 0 ? [t('settings.integrations.account.removeBound'), ...bound, ''] : []),
      t('settings.integrations.account.removeMessage', { host }),
    ].join('\n')
    const title = t('settings.integrations.account.removeTitle', { account: label })
    const action = t('settings.integrations.account.removeAction')
    // Nothing is sent unless the question is confirmed. The empty path means the DELETE goes to
    // the address that `callAboutAccounts` starts from.
    if (await confirmQuestion.ask({ title, message, action, destructive: true })) await change('DELETE', '')
  }
  return (
    <AccountEntry
      avatarUrl={user.avatarUrl}
      name={user.name || user.username}
      label={label}
      isCurrent={!isAlone && current}
      problem={status === 'invalid' ? t('settings.integrations.account.invalidHint', { host }) : null}
      onUse={current ? null : () => void change('POST', '/activate')}
      onSignIn={onSignIn}
      // The account of a command-line tool would be back at once. A switch of its own leaves it out.
      onRemove={source === 'cli' ? null : () => void remove()}
      isBusy={isBusy}
    />
  )
}
