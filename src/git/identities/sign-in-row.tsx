/*
 * Shows one remote with its addresses and the identity that signs in there, and lets the user
 * choose another. The identity is found by matching the binding's credential against the
 * identities in the store. Choosing or releasing goes through one function, which makes the call,
 * shows the binding it answers and then reads the remotes again. The row itself keeps only whether
 * it is busy and what last failed.
 */
import { useState, type ReactNode } from 'react'
import { globalIdentityId, type GitIdentity } from '../../contract/git-identities'
import type { BindingRead } from '../../contract/source-control'
import { useI18n } from '../../i18n/i18n-provider'
import { captureRuntime } from '../../runtime/runtime-guard'
import { showBinding } from '../../accounts/repository-bindings'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { readRemotesAgain } from './choose-identity'
import { useGitIdentitiesStore } from './git-identities-store'
import { IdentityIcon } from './identity-icon'
import { globalIdentityLook } from './identity-looks'
import { IdentityMenu } from './identity-menu'
import { hostNameOf } from './remote-addresses'

/** What a binding says of one address. */
export type SignIn = Pick<BindingRead['remotes'][number], 'mode' | 'credentialId' | 'inherited'>

type SignInRowProps = {
  directory: string
  name: string
  addresses: readonly string[]
  /**
   * Decides what the trigger shows. A choice made here isn't kept in the row, so the new one shows
   * only when this prop changes.
   */
  signIn: SignIn
  /** What is wrong with the choice made earlier. */
  problem?: string
  /** Answers how all of them are reached from then on. */
  bind: (identityId: string) => Promise<BindingRead>
  /** Takes the choice back. Missing where there is none. */
  release?: () => Promise<BindingRead>
  /**
   * Placed right after the name.
   */
  children?: ReactNode
}

/** One address, and the identity that signs in there. */
export function SignInRow({ directory, name, addresses, signIn, problem, bind, release, children }: SignInRowProps) {
  const { t } = useI18n()
  // The trigger stays disabled until the identities are known.
  const known = useGitIdentitiesStore((state) => state.known)
  const [isBusy, setBusy] = useState(false)
  const [failure, setFailure] = useState<string | null>(null)
  // The first match wins, so of two identities with the same ssh key the earlier one is shown.
  const chosen = known?.identities.find((identity) => isReachedAs(signIn, identity))
  // isReachedAs matches nothing for an inherited or 'system' sign-in, so both show as the
  // machine's own.
  const isOfMachine = signIn.inherited || (signIn.mode === 'system' && !chosen)

  const change = async (call: () => Promise<BindingRead>) => {
    // Taken before the call, so an answer that arrives after the runtime has changed is neither
    // shown nor followed by a read.
    const runtime = captureRuntime()
    setBusy(true)
    setFailure(null)
    try {
      const binding = await call()
      if (runtime.isCurrent()) showBinding(binding)
    } catch (error) {
      setFailure(explainFailure(error))
    }
    // Runs after a failure as well, so the row then shows what is really in force. It stays busy
    // until this is done.
    if (runtime.isCurrent()) await readRemotesAgain(directory)
    setBusy(false)
  }
  // Three cases: the machine's own sign-in, a known identity by its name, or a credential that
  // none of the identities uses.
  const label = isOfMachine ? t('gitView.identity.machine') : (chosen?.name ?? t('gitView.remotes.otherSignIn'))
  const trigger = (
    <Button
      variant="outline"
      size="sm"
      disabled={isBusy || !known}
      aria-label={t('common.labelled', { label: t('gitView.remotes.signInOf', { name }), value: label })}
      className="max-w-44 min-w-0 px-2"
    >
      {isBusy ? <Spinner /> : <IdentityIcon look={chosen ?? globalIdentityLook} />}
      <bdi className="truncate">{label}</bdi>
      <Icon name="arrow-down-s" className="text-muted-foreground" />
    </Button>
  )
  // A fresh failure hides the earlier problem. The next change clears it, and the problem shows
  // again if it is still passed in.
  const trouble = failure ?? problem
  // The menu marks nothing as chosen when the credential belongs to no known identity. Choosing
  // without an identity binds the global id, which differs from release: that takes the choice
  // back and is offered only where there is one.
  return (
    <li className="flex flex-col gap-1 px-3 py-2">
      <div className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1">
        <div className="flex min-w-0 flex-[1_1_6rem] flex-col">
          <span className="flex items-center gap-2">
            <bdi className="truncate font-medium">{name}</bdi>
            {children}
          </span>
          {addresses.map((address) => (
            <bdi key={address} className="truncate text-meta text-muted-foreground" title={address}>
              {address}
            </bdi>
          ))}
        </div>
        <IdentityMenu
          trigger={trigger}
          chosenId={isOfMachine ? globalIdentityId : (chosen?.id ?? null)}
          addresses={addresses}
          host={hostNameOf(addresses[0])}
          onChoose={(identity) => void change(() => bind(identity?.id ?? globalIdentityId))}
          footer={
            release && (
              <>
                <DropdownMenuSeparator />
                <DropdownMenuItem onClick={() => void change(release)}>
                  <Icon name="arrow-go-back" />
                  {t('gitView.remotes.release')}
                </DropdownMenuItem>
              </>
            )
          }
        />
      </div>
      {trouble && (
        <p role="alert" className="text-meta text-error wrap-anywhere">
          {trouble}
        </p>
      )}
    </li>
  )
}

/** A binding names a key or an account, not whose they are. */
function isReachedAs({ mode, credentialId, inherited }: SignIn, { transport, sshCredentialId, account }: GitIdentity): boolean {
  // An inherited sign-in is no choice for this address, so it matches nobody even where the
  // credential is the same.
  if (inherited || mode === 'system') return false
  if (mode === 'anonymous') return transport === 'anonymous'
  // The identity's transport decides which field is compared. For credential 'k1', an 'ssh'
  // identity matches if its key is 'k1' and an 'account' one if its account id is 'k1'. One with
  // 'system' or 'anonymous' doesn't match.
  return transport === 'ssh' ? sshCredentialId === credentialId : transport === 'account' && account?.accountId === credentialId
}
