/*
 * Offers the valid accounts of all hosts in a select and reports the chosen one as an AccountRef.
 * Select values are strings, so keyOf turns an account into a key and `choose` finds the account
 * again by it. The value belongs to the caller; null means none, or the account in use where that
 * is allowed. A failed read can be tried again below the select, and an empty list leads to
 * connecting an account.
 */
import type { AccountRef } from '../../../contract/source-control'
import { useI18n } from '../../../i18n/i18n-provider'
import { RetryNote } from '../../../kit/settings/retry-note'
import { accountLabel, hostNameOf, useHostAccounts, type ListedAccount } from '../../../accounts/accounts-store'
import { LinkButton } from '../../../ui/link-button'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'

/**
 * All three parts are needed, as an account id alone may occur on two hosts. 'p', 'i' and '7' give
 * 'p i 7'.
 */
const keyOf = ({ provider, instance, accountId }: AccountRef) => `${provider} ${instance} ${accountId}`
/**
 * Copies just the reference, so the account's details and status don't end up in the identity.
 */
const refOf = ({ provider, instance, accountId }: ListedAccount): AccountRef => ({ provider, instance, accountId })

/**
 * Stands for null in the select. It has one space and a key has at least two, so they can't be
 * mixed up.
 */
const inUse = 'in use'

type AccountPickerProps = {
  id: string
  value: AccountRef | null
  onChange: (account: AccountRef | null) => void
  isInvalid: boolean
  /** The account in use will do, too. */
  isOptional?: boolean
  /** Leads to where accounts are connected. */
  onConnect: () => void
}

/** One of the accounts that are connected on their own page of the settings. */
export function AccountPicker({ id, value, onChange, isInvalid, isOptional = false, onConnect }: AccountPickerProps) {
  const { t } = useI18n()
  const { accounts, isLoading, failure, reload } = useHostAccounts()
  // With the others, fetch and push would fail.
  const valid = accounts.filter(({ account }) => account.status === 'valid')
  // Searched among all accounts, not just the valid ones, so that an expired one still shows its
  // label.
  const chosen = value && accounts.find((listed) => keyOf(listed) === keyOf(value))
  // An account that isn't listed, or not yet, is named by its host.
  const shown = chosen
    ? accountLabel(chosen, chosen.account)
    : value
      ? hostNameOf(value)
      : t(isOptional ? 'settings.gitIdentities.editor.field.accountInUse' : 'settings.gitIdentities.editor.field.chooseAccount')
  // A key that matches no account changes nothing.
  const choose = (key: string) => {
    if (key === inUse) return onChange(null)
    const next = accounts.find((listed) => keyOf(listed) === key)
    if (next) onChange(refOf(next))
  }
  // Stays enabled while there is a value, even if no account is valid.
  return (
    <div className="flex flex-col gap-1.5">
      <Select value={value ? keyOf(value) : isOptional ? inUse : ''} disabled={valid.length === 0 && !value} onValueChange={choose}>
        <SelectTrigger id={id} className="w-full" aria-invalid={isInvalid || undefined}>
          <SelectValue>{shown}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          {isOptional && <SelectItem value={inUse}>{t('settings.gitIdentities.editor.field.accountInUse')}</SelectItem>}
          {valid.map((listed) => (
            <SelectItem key={keyOf(listed)} value={keyOf(listed)}>
              {accountLabel(listed, listed.account)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      {failure && <RetryNote problem={failure} onRetry={reload} />}
      {!failure && !isLoading && valid.length === 0 && (
        <p className="text-meta text-muted-foreground">
          {t('settings.gitIdentities.editor.field.noAccounts')}{' '}
          <LinkButton onClick={onConnect}>{t('settings.gitIdentities.editor.field.connectAccount')}</LinkButton>
        </p>
      )}
    </div>
  )
}
