import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import type { useConfirmDialog } from '../../ui/dialogs/confirm-dialog'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { toast } from '../../ui/toast'
import { accountLabel, callAboutAccounts, hostNameOf, type ListedAccount } from '../accounts-store'

type AccountRowProps = {
  listed: ListedAccount
  /** Its host has no other account to choose from. */
  isAlone: boolean
  onSignIn: () => void
  confirm: ReturnType<typeof useConfirmDialog>['confirm']
}

export function AccountRow({ listed, isAlone, onSignIn, confirm }: AccountRowProps) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const [isBusy, setBusy] = useState(false)
  const { account, ...reference } = listed
  const { user, status, current, repositories, source } = account
  const host = hostNameOf(listed)
  const label = accountLabel(listed, account)
  const isInvalid = status === 'invalid'

  const change = async (method: 'POST' | 'DELETE', path: string) => {
    setBusy(true)
    await callAboutAccounts(listed, path, { method, body: reference, failure: t('settings.integrations.failed') })
      .catch((error: Error) => toast.error(error.message))
    setBusy(false)
  }
  const remove = async () => {
    const bound = repositories.map((path) => formatPathForDisplay(path, home))
    const message = [
      ...(bound.length > 0 ? [t('settings.integrations.account.removeBound'), ...bound, ''] : []),
      t('settings.integrations.account.removeMessage', { host }),
    ].join('\n')
    const title = t('settings.integrations.account.removeTitle', { account: label })
    const action = t('settings.integrations.account.removeAction')
    if (await confirm({ title, message, action, destructive: true })) await change('DELETE', '')
  }
  return (
    <SettingsCardRow
      label={(
        <span className="flex items-center gap-2.5">
          <Avatar url={user.avatarUrl} />
          <bdi className="truncate">{user.name || user.username}</bdi>
          {!isAlone && current && <StatusBadge>{t('settings.integrations.account.current')}</StatusBadge>}
        </span>
      )}
      description={(
        <span className="block ps-8.5 wrap-anywhere">
          <bdi>{label}</bdi>
          {isInvalid && <span role="alert" className="block text-warning">{t('settings.integrations.account.invalidHint', { host })}</span>}
        </span>
      )}
    >
      <span className="flex items-center gap-1">
        {isInvalid && (
          <Button variant="outline" size="sm" aria-label={t('settings.integrations.account.signInAria', { account: label })} onClick={onSignIn}>
            {t('settings.integrations.account.invalid')}
          </Button>
        )}
        {!isInvalid && !current && (
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy}
            aria-label={t('settings.integrations.account.useAria', { account: label })}
            onClick={() => void change('POST', '/activate')}
          >
            {t('settings.integrations.account.use')}
          </Button>
        )}
        {/* It would be back at once. A switch of its own leaves it out. */}
        {source !== 'cli' && <IconButton icon="delete-bin" label={t('settings.integrations.account.remove', { account: label })} onClick={() => void remove()} />}
      </span>
    </SettingsCardRow>
  )
}

function Avatar({ url }: { url?: string }) {
  const [hasFailed, setFailed] = useState(false)
  if (!url || hasFailed) return <Icon name="user" className="size-6 shrink-0 rounded-full bg-active p-1 text-muted-foreground" />
  return <img src={url} alt="" loading="lazy" referrerPolicy="no-referrer" className="size-6 shrink-0 rounded-full" onError={() => setFailed(true)} />
}
