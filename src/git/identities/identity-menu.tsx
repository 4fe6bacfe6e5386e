/*
 * Shows a menu of the machine's own identity and the known ones, and reports the choice through
 * onChoose. The list comes from the identities store and the accounts from theirs; opening the
 * menu reads both again, while what is known already stays on show. Each identity is checked
 * against the addresses, and one that doesn't fit is disabled with its reason. The menu keeps no
 * choice itself: the caller passes chosenId back in.
 */
import type { ReactElement, ReactNode } from 'react'
import { globalIdentityId, type GitAuthorName, type GitIdentity } from '../../contract/git-identities'
import { useI18n } from '../../i18n/i18n-provider'
import { loadAccounts, useKnownHosts } from '../../accounts/accounts-store'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { findMisfit } from './identity-fit'
import { useGitIdentitiesStore } from './git-identities-store'
import { loadIdentities } from './identities-state'
import { IdentityIcon } from './identity-icon'
import { globalIdentityLook } from './identity-looks'

type IdentityMenuProps = {
  /** The button that opens it. */
  trigger: ReactElement
  /** Null: none of them. */
  chosenId: string | null
  /** Where somebody has to sign in with it. Those that can't are shown with their reason. */
  addresses: readonly string[]
  /**
   * Only fills in the texts about misfits; the check itself goes by `addresses`.
   */
  host: string
  /**
   * Gets null for the machine's own, never its id.
   */
  onChoose: (identity: GitIdentity | null) => void
  header?: ReactNode
  footer?: ReactNode
}

/** The identities, and the machine's own name and sign-in. */
export function IdentityMenu({ trigger, chosenId, addresses, host, onChoose, header, footer }: IdentityMenuProps) {
  const { t } = useI18n()
  const known = useGitIdentitiesStore((state) => state.known)
  const hosts = useKnownHosts()
  // An id that is neither in the list nor the machine's is dropped. Passing it on as null would
  // switch to the machine's own identity by mistake.
  const choose = (id: string) => {
    const identity = known?.identities.find((other) => other.id === id)
    if (identity || id === globalIdentityId) onChoose(identity ?? null)
  }
  return (
    <DropdownMenu
      onOpenChange={(isOpen) => {
        // Closing fires this too, and needs no new read.
        if (!isOpen) return
        void loadIdentities()
        void loadAccounts()
      }}
    >
      <DropdownMenuTrigger asChild>{trigger}</DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-h-96 w-[min(20rem,calc(100vw-2rem))]">
        {header}
        <DropdownMenuRadioGroup value={chosenId ?? ''} onValueChange={choose}>
          <DropdownMenuRadioItem value={globalIdentityId} closeOnClick>
            <IdentityIcon look={globalIdentityLook} className="mt-0.5" />
            <Lines name={t('gitView.identity.machine')} note={known?.global && describeAuthor(known.global)} />
          </DropdownMenuRadioItem>
          {known?.identities.map((identity) => {
            // With no addresses, only 'incomplete' and 'gone' can come out, so the transport alone
            // rules nobody out.
            const misfit = findMisfit(identity, addresses, hosts)
            return (
              <DropdownMenuRadioItem key={identity.id} value={identity.id} closeOnClick disabled={misfit !== null}>
                <IdentityIcon look={identity} className="mt-0.5" />
                <Lines name={identity.name} note={misfit ? t(`gitView.identity.misfit.${misfit}`, { host }) : identity.userEmail} />
              </DropdownMenuRadioItem>
            )
          })}
        </DropdownMenuRadioGroup>
        {footer}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

function Lines({ name, note }: { name: string; note?: string | null }) {
  return (
    <span className="flex min-w-0 flex-col">
      <bdi className="truncate">{name}</bdi>
      {note && <span className="text-meta wrap-anywhere text-muted-foreground">{note}</span>}
    </span>
  )
}

export function describeAuthor({ userName, userEmail }: GitAuthorName): string {
  return userEmail ? `${userName} <${userEmail}>` : userName
}
