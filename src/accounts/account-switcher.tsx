/*
 * Shows the picture of the account that counts for a folder's repository, and a menu when its host
 * has several. The repository binding picks the host and perhaps the account; the accounts store
 * supplies the rest. Choosing another account activates it for the whole host through
 * callAboutAccounts, whose answer updates the store and so this view. A bound repository is not
 * switched here: the user is led to the git surface.
 */
import { useState } from 'react'
import { findUsualRepository, githubInstance, originOf } from '../contract/source-control'
import { useI18n } from '../i18n/i18n-provider'
import { explainFailure } from '../sessions/describe-failure'
import { useUIStore } from '../shell/ui-store'
import { Button } from '../ui/button'
import { Icon } from '../ui/icons/icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../ui/popups/dropdown-menu'
import { toast } from '../ui/toast'
import { accountLabel, callAboutAccounts, findHost, hostNameOf, useKnownHosts } from './accounts-store'
import { useRepositoryBinding } from './repository-bindings'

/** Who is signed in at the host of a folder's repository, and a way to be somebody else there. */
export function AccountSwitcher({ directory }: { directory: string }) {
  const { t } = useI18n()
  const hosts = useKnownHosts()
  const { read } = useRepositoryBinding(directory)
  const [isBusy, setBusy] = useState(false)
  // Until the binding is read, or when it names no usual repository, the lookup below falls back
  // to GitHub.
  const hosted = read ? findUsualRepository(read.hosted) : undefined
  const host = findHost(hosts, hosted ?? githubInstance)
  // The account the repository names comes first, then the host's current one. A bound repository
  // gets no such fallback: if its account is gone, nothing is shown, not somebody else's picture.
  const account =
    host?.accounts.find(({ id }) => id === hosted?.accountId) ?? host?.accounts.find(({ current }) => current && !hosted?.isBound)
  if (!host || !account) return null
  const label = t('header.account', { account: accountLabel(host, account) })
  const picture = account.user.avatarUrl ? (
    <img src={account.user.avatarUrl} alt="" loading="lazy" referrerPolicy="no-referrer" className="size-4.5 rounded-full" />
  ) : (
    <Icon name={host.provider === 'gitlab' ? 'gitlab' : 'github-fill'} />
  )
  // With a single account there is nothing to choose, so the picture stands without a menu.
  if (host.accounts.length < 2)
    return (
      <span
        role="img"
        aria-label={label}
        title={label}
        className="flex size-7 shrink-0 items-center justify-center text-muted-foreground @max-xl:hidden"
      >
        {picture}
      </span>
    )
  const use = async (accountId: string) => {
    if (accountId === account.id) return
    // Activating another account for the host is not the way to change a bound repository, so this
    // opens the git surface, explains why, and sends nothing.
    if (hosted?.isBound) {
      useUIStore.getState().showContextSurface(directory, 'git')
      toast.info(t('header.accountOfIdentity'), { description: t('header.accountOfIdentityHint', { account: account.user.username }) })
      return
    }
    setBusy(true)
    const { provider, instance } = host
    // The catch turns a failure into a toast and lets the function go on, so the button is enabled
    // again either way.
    await callAboutAccounts(host, '/activate', { method: 'POST', body: { provider, instance, accountId } }).catch((error: unknown) =>
      toast.error(explainFailure(error)),
    )
    setBusy(false)
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="icon" aria-label={label} title={label} disabled={isBusy} className="@max-xl:hidden">
          {picture}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuLabel>{originOf(host) === originOf(githubInstance) ? 'GitHub' : hostNameOf(host)}</DropdownMenuLabel>
        <DropdownMenuRadioGroup value={account.id} onValueChange={(id) => void use(id as string)}>
          {host.accounts.map(({ id, user }) => (
            <DropdownMenuRadioItem key={id} value={id} closeOnClick>
              <span className="min-w-0">
                <bdi className="block truncate">{user.name || user.username}</bdi>
                <bdi className="block truncate text-meta text-muted-foreground">{user.username}</bdi>
              </span>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
