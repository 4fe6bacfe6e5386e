/*
 * Lets the user pick the git identity for a catalog's repository. The identities come from a
 * shared store, which is loaded when this is mounted, while the choice itself belongs to the
 * parent. Outside, `undefined` stands for the machine's own sign-in; inside, it becomes
 * `globalIdentityId`, so that the rest can compare ids.
 */
import { useEffect } from 'react'
import { globalIdentityId } from '../../../contract/git-identities'
import { useGitIdentitiesStore } from '../../../git/identities/git-identities-store'
import { loadIdentities } from '../../../git/identities/identities-state'
import { IdentityIcon } from '../../../git/identities/identity-icon'
import { globalIdentityLook } from '../../../git/identities/identity-looks'
import { IdentityMenu } from '../../../git/identities/identity-menu'
import { hostNameOf } from '../../../git/identities/remote-addresses'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { repositoryAddress } from './repository-names'

type CatalogIdentityProps = {
  /** Left out: git on the server's machine signs in by itself. */
  identityId: string | undefined
  /**
   * May be empty, for instance while nothing is typed; then the menu gets no addresses.
   */
  source: string
  disabled: boolean
  onChange(identityId: string | undefined): void
}

/** Who signs in to the repository of a catalog. Draws nothing while there is only one way. */
export function CatalogIdentity({ identityId = globalIdentityId, source, disabled, onChange }: CatalogIdentityProps) {
  const { t } = useI18n()
  const known = useGitIdentitiesStore((state) => state.known)
  // `void` keeps the promise from being returned, which React would take for a cleanup function.
  useEffect(() => void loadIdentities(), [])
  const isOfMachine = identityId === globalIdentityId
  // With no stored identities there is nothing to choose from. If `identityId` names one that has
  // since been removed, the menu is drawn even for an empty list, so that the user sees this and
  // can choose again.
  if (!known || (isOfMachine && known.identities.length === 0)) return null

  const label = t('settings.skills.catalog.shared.auth.description')
  // Undefined for the machine's sign-in as well as for a removed identity; `isOfMachine` tells the
  // two apart in the name and in `chosenId`.
  const chosen = known.identities.find(({ id }) => id === identityId)
  const name = isOfMachine ? t('gitView.identity.machine') : (chosen?.name ?? t('settings.skills.catalog.shared.auth.gone'))
  const addresses = source ? [repositoryAddress(source)] : []
  const trigger = (
    <Button
      variant="outline"
      size="sm"
      disabled={disabled}
      aria-label={t('common.labelled', { label, value: name })}
      className="max-w-60 min-w-0 px-2"
    >
      <IdentityIcon look={chosen ?? globalIdentityLook} />
      <bdi className="truncate">{name}</bdi>
      <Icon name="arrow-down-s" className="text-muted-foreground" />
    </Button>
  )
  // The visible label is hidden from screen readers because the button's own label already
  // contains it along with the chosen name.
  return (
    <div className="flex items-center justify-between gap-3">
      <span aria-hidden className="text-ui font-medium">
        {label}
      </span>
      <IdentityMenu
        trigger={trigger}
        chosenId={isOfMachine ? globalIdentityId : (chosen?.id ?? null)}
        addresses={addresses}
        host={hostNameOf(addresses[0])}
        onChoose={(identity) => onChange(identity?.id)}
      />
    </div>
  )
}
