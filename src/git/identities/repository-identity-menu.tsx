/*
 * Shows a repository's identity as an icon button and lets somebody switch it through
 * IdentityMenu. The current identity, the remotes and the known identities come from three stores,
 * all of which may still be empty on the first render. The effect fills in the identity and the
 * list, and a choice goes through chooseIdentity. The local state only marks that a choice is
 * being applied.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { useUIStore } from '../../shell/ui-store'
import { useRepositoryBinding } from '../../accounts/repository-bindings'
import { onReturnToWindow } from '../../ui/after-paint'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenuItem, DropdownMenuLabel, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { askForAuthor } from '../api/change-repository'
import { useTransfersStore } from '../network/transfers-store'
import { fetchIdentity } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { chooseIdentity, findPrimaryRemote } from './choose-identity'
import { useGitIdentitiesStore } from './git-identities-store'
import { loadIdentities } from './identities-state'
import { IdentityIcon } from './identity-icon'
import { globalIdentityLook } from './identity-looks'
import { describeAuthor, IdentityMenu } from './identity-menu'
import { addressesOf, hostNameOf } from './remote-addresses'

/** Who commits in a repository, and how it signs in. */
export function RepositoryIdentityMenu({ directory: path, onConfigure }: { directory: string; onConfigure: () => void }) {
  const { t } = useI18n()
  // Normalized before any lookup, because the stores are asked by this key and the effect depends
  // on it.
  const directory = normalizePath(path)
  const identity = useGitStore((state) => state.directories.get(directory)?.identity)
  const tracking = useGitStore((state) => state.directories.get(directory)?.status?.tracking ?? null)
  const remotes = useTransfersStore((state) => state.remotes.get(directory))
  const known = useGitIdentitiesStore((state) => state.known)
  const isWaiting = useRepositoryBinding(directory).read?.state === 'needs-attention'
  const [isApplying, setApplying] = useState(false)
  // Loads at once and again on each return to the window, until the directory changes or the menu
  // goes away; the returned function ends the listening.
  useEffect(() => {
    const load = () => {
      void fetchIdentity(directory)
      // Reads the store at the time of the call. The `known` of the render would be stale here,
      // since the effect doesn't run again when it changes. A list that is known isn't read again,
      // as opening the menu does that.
      if (!useGitIdentitiesStore.getState().known) void loadIdentities()
    }
    load()
    // Another window, or a terminal, may have changed it, and the server may have been away.
    return onReturnToWindow(load)
  }, [directory])

  // Without a primary remote there are no addresses, so no identity is ruled out for its
  // transport.
  const remote = findPrimaryRemote(remotes ?? [], tracking)
  const addresses = remote ? addressesOf(remote) : []
  // Undefined if none was chosen, but also if the chosen one isn't in the list. Both get the
  // machine's look.
  const chosen = known?.identities.find(({ id }) => id === identity?.identityId)
  const author = identity?.author ? describeAuthor(identity.author) : t('gitView.header.noIdentity')
  // The dot on the button says nothing to a screen reader, so the label carries the same news as a
  // second sentence.
  const label =
    t('common.labelled', { label: t('gitView.header.identityTooltip'), value: author }) +
    (isWaiting ? `. ${t('gitView.identity.attention')}` : '')
  // Stays disabled until both the identity and the list are there, and while a choice is applied,
  // so that a second one can't start in between.
  const trigger = (
    <Button variant="ghost" size="icon" disabled={isApplying || !identity || !known} aria-label={label} title={label} className="relative">
      {isApplying ? <Spinner /> : <IdentityIcon look={chosen ?? globalIdentityLook} />}
      {isWaiting && <span className="absolute end-1 top-1 size-2 rounded-full bg-warning" />}
    </Button>
  )
  // identityId is undefined before the read and null when none was chosen. The header tests for
  // null exactly, so an unread identity isn't described as the repository's own author.
  return (
    <IdentityMenu
      trigger={trigger}
      chosenId={identity?.identityId ?? null}
      addresses={addresses}
      host={hostNameOf(addresses[0])}
      onChoose={(next) => {
        // Set before the call and cleared in `finally`, so the button comes back after a failure
        // too.
        setApplying(true)
        void chooseIdentity(directory, next, tracking).finally(() => setApplying(false))
      }}
      header={
        <DropdownMenuLabel className="wrap-anywhere">
          {identity?.identityId === null ? t('gitView.identity.ownAuthor', { author }) : t('gitView.header.identityTooltip')}
          {isWaiting && <span className="block text-warning">{t('gitView.identity.attention')}</span>}
        </DropdownMenuLabel>
      }
      footer={
        <>
          <DropdownMenuSeparator />
          {identity && !identity.author && (
            <DropdownMenuItem onClick={() => void enterAuthor(directory)}>
              <Icon name="user" />
              {t('gitView.identity.enterAuthor')}
            </DropdownMenuItem>
          )}
          <DropdownMenuItem onClick={onConfigure}>
            <Icon name="server" />
            {t('gitView.context.configure')}
          </DropdownMenuItem>
          <DropdownMenuItem onClick={() => useUIStore.getState().requestSettingsJump('git')}>
            <Icon name="settings-3" />
            {t('gitView.identity.manage')}
          </DropdownMenuItem>
        </>
      }
    />
  )
}

/**
 * The click drops the promise, so a rejection has to end here, as a toast. translateNow stands in
 * for the hook, which can't be used outside a component.
 */
async function enterAuthor(directory: string): Promise<void> {
  await askForAuthor(directory).catch((error: Error) => toast.failure(translateNow('gitView.toast.applyIdentityFailed'), error))
}
