/*
 * Works out which identity a new project gets and builds the picker for it. The choice made here
 * goes before the default setting, and either counts only if findMisfit has nothing against it.
 * The caller gets both the result and the element to render, so what is shown and what is used
 * come from the same value. Nothing is saved: the choice lives as long as the component that calls
 * the hook.
 */
import { useEffect, useState, type ReactNode } from 'react'
import { globalIdentityId, type GitIdentity } from '../../contract/git-identities'
import { useI18n } from '../../i18n/i18n-provider'
import { useSetting } from '../../kit/preferences/setting-values'
import { useKnownHosts } from '../../accounts/accounts-store'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { useGitIdentitiesStore } from './git-identities-store'
import { loadIdentities } from './identities-state'
import { findMisfit } from './identity-fit'
import { IdentityIcon } from './identity-icon'
import { globalIdentityLook } from './identity-looks'
import { IdentityMenu } from './identity-menu'
import { hostNameOf } from './remote-addresses'

/**
 * Who commits in a project that is being added: the default identity, unless somebody chooses another one in the picker. Null: as
 * its machine does. `addresses`: where it comes from, when that is known.
 */
export function useProjectIdentity(addresses: readonly string[]): { identity: GitIdentity | null; picker: ReactNode } {
  const { t } = useI18n()
  const known = useGitIdentitiesStore((state) => state.known)
  const hosts = useKnownHosts()
  const [defaultId] = useSetting('defaultGitIdentityId')
  // Null means that nobody has chosen yet. Choosing the machine's own stores globalIdentityId
  // instead, since null would bring the default back.
  const [chosenId, setChosenId] = useState<string | null>(null)
  useEffect(() => void loadIdentities(), [])
  // With default 'a' and no choice, 'a' is looked up; after choosing 'b', 'b' is.
  const wanted = known?.identities.find(({ id }) => id === (chosenId ?? defaultId))
  // A misfit gives null, but chosenId stays, so the choice counts again once the addresses fit it.
  const identity = wanted && !findMisfit(wanted, addresses, hosts) ? wanted : null
  // Has to stay below the hooks, which must run in the same order on each render. Until the
  // identities are read, the default doesn't count either.
  if (!known || known.identities.length === 0) return { identity: null, picker: null }

  const name = identity?.name ?? t('gitView.identity.machine')
  const trigger = (
    <Button
      variant="outline"
      size="sm"
      aria-label={t('common.labelled', { label: t('gitView.identity.commitsAs'), value: name })}
      className="max-w-60 min-w-0 px-2"
    >
      <IdentityIcon look={identity ?? globalIdentityLook} />
      <bdi className="truncate">{name}</bdi>
      <Icon name="arrow-down-s" className="text-muted-foreground" />
    </Button>
  )
  const picker = (
    <div className="flex items-center justify-between gap-3">
      <span aria-hidden className="text-muted-foreground">
        {t('gitView.identity.commitsAs')}
      </span>
      <IdentityMenu
        trigger={trigger}
        chosenId={identity?.id ?? globalIdentityId}
        addresses={addresses}
        host={hostNameOf(addresses[0])}
        onChoose={(next) => setChosenId(next?.id ?? globalIdentityId)}
      />
    </div>
  )
  return { identity, picker }
}
