/*
 * Draws one account as a settings row: picture, name and label at the start, the actions at the
 * end. It calls no server itself; its parent hands in the texts and the callbacks, and a null
 * takes the matching part away. A problem takes precedence over use: while there is one, the
 * button for signing in again stands where the one for using the account would be.
 */
import { type ReactNode, useState } from 'react'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { useI18n } from '../../i18n/i18n-provider'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'

type AccountEntryProps = {
  avatarUrl: string | undefined
  /**
   * Set apart in a `bdi`, like the label, so that a name written from right to left does not
   * reorder what stands around it.
   */
  name: string
  /** Tells it from all others: "ada · github.com". */
  label: string
  /** Among several, it is the one that is used. */
  isCurrent: boolean
  /** Why it has to be signed in again. */
  problem: string | null
  /** Null: it is in use. */
  onUse: (() => void) | null
  /**
   * Offered just while `problem` is set, so an account in order shows no button for it.
   */
  onSignIn(): void
  /** Null: it can't be removed here. */
  onRemove: (() => void) | null
  /**
   * Disables the button for using the account while a change is under way.
   */
  isBusy: boolean
}

/** Somebody's account somewhere, with what can be done about it. */
export function AccountEntry({
  avatarUrl,
  name,
  label,
  isCurrent,
  problem,
  onUse,
  onSignIn,
  onRemove,
  isBusy,
}: AccountEntryProps): ReactNode {
  const { t } = useI18n()
  return (
    <SettingsCardRow
      label={
        <span className="flex items-center gap-2.5">
          <Avatar url={avatarUrl} />
          <bdi className="truncate">{name}</bdi>
          {isCurrent && <StatusBadge>{t('settings.integrations.account.current')}</StatusBadge>}
        </span>
      }
      description={
        <span className="block ps-8.5 wrap-anywhere">
          <bdi>{label}</bdi>
          {problem && (
            <span role="alert" className="block text-warning">
              {problem}
            </span>
          )}
        </span>
      }
    >
      <span className="flex items-center gap-1">
        {problem && (
          <Button
            variant="outline"
            size="sm"
            aria-label={t('settings.integrations.account.signInAria', { account: label })}
            onClick={onSignIn}
          >
            {t('settings.integrations.account.invalid')}
          </Button>
        )}
        {!problem && onUse && (
          <Button
            variant="outline"
            size="sm"
            disabled={isBusy}
            aria-label={t('settings.integrations.account.useAria', { account: label })}
            onClick={onUse}
          >
            {t('settings.integrations.account.use')}
          </Button>
        )}
        {onRemove && (
          <IconButton
            icon="delete-bin"
            label={t('settings.integrations.account.remove', { account: label })}
            className="mv-touch-target"
            onClick={onRemove}
          />
        )}
      </span>
    </SettingsCardRow>
  )
}

/**
 * Shows the picture, or a user icon of the same size where there is no address or loading fails,
 * so the row keeps its layout. The picture has an empty `alt` because the name stands beside it,
 * and its request carries no referrer.
 */
function Avatar({ url }: { url?: string }) {
  // Set by the image's `onError`; the next render then takes the branch with the icon.
  const [hasFailed, setFailed] = useState(false)
  if (!url || hasFailed) return <Icon name="user" className="size-6 shrink-0 rounded-full bg-active p-1 text-muted-foreground" />
  return (
    <img
      src={url}
      alt=""
      loading="lazy"
      referrerPolicy="no-referrer"
      className="size-6 shrink-0 rounded-full"
      onError={() => setFailed(true)}
    />
  )
}
