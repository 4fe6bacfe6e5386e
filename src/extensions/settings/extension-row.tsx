/*
 * Draws the rows of the installed extensions: a full one for a readable guest, and a short one for
 * an unreadable guest, which can only be removed. ExtensionRow derives its badges, switch and menu
 * from the state of the guest. Switching, updating and removing go through run, which holds the
 * busy flag, reports a failure and reloads the guests. An update that leaves rights to approve
 * leads on to offerApproval, and removal in both rows waits for confirmRemoval.
 */
import { useState } from 'react'
import { guest as guestSchema, type Guest, guestNeedsApproval, isGuestActive, type UnreadableGuest } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { captureRuntime } from '../../runtime/runtime-guard'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { openExternalLink } from '../../ui/external-link'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { ExtensionIcon } from '../places/extension-icon'
import { reloadGuests } from '../state/guests-store'
import { askForApproval, offerApproval } from './approval'
import { RightList, SourceOf } from './approval-dialog'
import { changeExtension } from './install'
import { openAccountOf } from './open-account'
import { SocketField } from './socket-field'
import { sourcePageOf } from './source-page'

export function ExtensionRow({ guest }: { guest: Guest }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const [isOpen, setOpen] = useState(false)
  const { id, name, version, description, enabled, isBlocked, update, waiting, ask, integration, socketBindings } = guest
  // For a blocked extension the question of approval is dropped; its row shows the badge for the
  // block instead.
  const needsApproval = !isBlocked && guestNeedsApproval(guest)
  const sourcePage = sourcePageOf(guest)

  // Takes a function and not a promise, so that the row is busy before the work starts. An error
  // of the work ends here as a toast and does not reach the caller.
  async function run(work: () => Promise<unknown>): Promise<void> {
    setBusy(true)
    try {
      await work()
    } catch (error) {
      toast.failure(t('settings.extensions.toast.changeFailed', { name }), error)
    }
    // Also follows a failure, and comes before the busy state ends, so that the controls are not
    // usable again until the reload is through.
    await reloadGuests()
    setBusy(false)
  }
  const renew = () =>
    run(async () => {
      // Has to be taken before the request, because the window may work with another runtime when
      // the answer comes. The return below then skips the message and the question, while run
      // still reloads the guests.
      const runtime = captureRuntime()
      // An answer that does not fit the schema throws, which run reports like a failed request.
      const renewed = guestSchema.parse(await changeExtension(id, { method: 'POST', part: '/update' }))
      if (!runtime.isCurrent()) return
      // Either a new version waits for approval or the guest itself needs it; offerApproval
      // chooses between dialog and toast. Otherwise the message joins name and version, and filter
      // drops a missing version: ['Tour', undefined] gives 'Tour'.
      if (renewed.waiting || guestNeedsApproval(renewed)) offerApproval(renewed)
      else toast.success(t('settings.extensions.toast.updated', { name: [renewed.name, renewed.version].filter(Boolean).join(' ') }))
    })
  const remove = async () => {
    // The row becomes busy only after a yes. What counts for the message is that the extension has
    // an integration, not whether the user is signed in there.
    if (await confirmRemoval(t, name, integration !== undefined)) await run(() => changeExtension(id, { method: 'DELETE' }))
  }

  // An enabled guest that needs approval has the review button in place of the switch. If only a
  // new version waits, both are there; a disabled guest has just the switch. For a blocked one the
  // switch is off and locked, and the menu offers no update but still the removal. The open part
  // lists the rights of the installed version, not of a waiting one, and links to the account only
  // for an active guest, as ExtensionAccounts has cards for no others.
  return (
    <div data-extension={id} className="flex flex-col gap-3 py-2 ps-3.5 pe-2">
      <div className="flex min-h-9 items-center gap-3">
        <ExtensionIcon guest={guest} className="size-5 text-muted-foreground" />
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex min-w-0 grow flex-col gap-0.5 rounded-sm text-start"
          onClick={() => setOpen(!isOpen)}
        >
          <span className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-1">
            <bdi className="truncate font-medium">{name}</bdi>
            {version && <bdi className="text-meta text-muted-foreground">{version}</bdi>}
            {isBlocked && <StatusBadge tone="warning">{t('settings.extensions.status.enterpriseBlocked')}</StatusBadge>}
            {needsApproval && <StatusBadge tone="warning">{t('settings.extensions.status.needsApproval')}</StatusBadge>}
            {waiting && <StatusBadge tone="info">{t('settings.extensions.update.waiting')}</StatusBadge>}
            {update && <StatusBadge tone="info">{t('settings.extensions.update.badge', { version: update.version })}</StatusBadge>}
          </span>
          {description && <bdi className="text-meta wrap-anywhere text-muted-foreground">{description}</bdi>}
        </button>
        {(needsApproval || waiting) && enabled && !isBlocked && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => askForApproval(guest)}>
            {t('settings.extensions.review')}
          </Button>
        )}
        {/* Nothing of it runs before. */}
        {!(needsApproval && enabled) && (
          <ToggleSwitch
            checked={enabled && !isBlocked}
            disabled={isBusy || isBlocked}
            aria-label={t('settings.extensions.enabledAria', { name })}
            onCheckedChange={(isOn) => void run(() => changeExtension(id, { method: 'PUT', part: '/enabled', body: { enabled: isOn } }))}
          />
        )}
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button
              variant="ghost"
              size="icon"
              className="pointer-coarse:size-touch"
              disabled={isBusy}
              aria-label={t('settings.extensions.grid.actionsAria', { name })}
            >
              <Icon name="more-2" />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {guest.source !== 'upload' && !isBlocked && (
              <DropdownMenuItem onClick={() => void renew()}>
                <Icon name="refresh" />
                {t(update ? 'settings.extensions.update.action' : 'settings.extensions.update.again')}
              </DropdownMenuItem>
            )}
            {sourcePage && (
              <DropdownMenuItem onClick={() => void openExternalLink(sourcePage)}>
                <Icon name="external-link" />
                {t('settings.extensions.actions.openSource')}
              </DropdownMenuItem>
            )}
            <DropdownMenuItem variant="destructive" onClick={() => void remove()}>
              <Icon name="delete-bin" />
              {t('settings.extensions.remove')}
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
      {isOpen && (
        <div className="flex flex-col gap-4 ps-8 pe-2 pb-2">
          {ask.capabilities.length === 0 ? (
            <p className="text-meta text-muted-foreground">{t('settings.extensions.noRights')}</p>
          ) : (
            <RightList ask={ask} />
          )}
          <p className="text-meta text-muted-foreground">
            <SourceOf guest={guest} />
          </p>
          {socketBindings.map((binding) => (
            <SocketField key={binding.id} guestId={id} binding={binding} />
          ))}
          {integration && isGuestActive(guest) && (
            <p className="text-meta text-muted-foreground">
              {t('settings.extensions.account', { name: integration.name })}{' '}
              <LinkButton onClick={() => openAccountOf(id)}>{t('settings.extensions.accountOpen')}</LinkButton>
            </p>
          )}
        </div>
      )}
    </div>
  )
}

/**
 * The id stands in for a name that is undefined, so that the row and the question have something
 * to call it.
 */
export function UnreadableRow({ guest: { id, name = id } }: { guest: UnreadableGuest }) {
  const { t } = useI18n()
  const remove = async () => {
    // Nothing is known here of an integration, so the question uses the plain message.
    if (!(await confirmRemoval(t, name, false))) return
    // The catch turns a failure into a toast, so the reload below follows in both cases.
    await changeExtension(id, { method: 'DELETE' }).catch((error: unknown) =>
      toast.failure(t('settings.extensions.toast.changeFailed', { name }), error),
    )
    await reloadGuests()
  }
  return (
    <div className="flex min-h-12 items-center gap-3 py-2 ps-3.5 pe-2">
      <Icon name="error-warning" className="size-5 text-error" />
      <div className="min-w-0 grow">
        <bdi className="font-medium">{name}</bdi>
        <p className="text-meta text-muted-foreground">{t('settings.extensions.unreadable.hint')}</p>
      </div>
      <Button variant="outline" size="sm" onClick={() => void remove()}>
        {t('settings.extensions.remove')}
      </Button>
    </div>
  )
}

/**
 * confirmRemoval is no component and cannot call the hook, so it gets t handed in, with the type
 * that the hook returns.
 */
type Translate = ReturnType<typeof useI18n>['t']

/**
 * Only asks. The caller deletes, and only if the promise gives true.
 */
function confirmRemoval(t: Translate, name: string, hasSignIn: boolean): Promise<boolean> {
  return confirmQuestion.ask({
    title: t('settings.extensions.removal.title', { name }),
    message: t(hasSignIn ? 'settings.extensions.removal.withSignIn' : 'settings.extensions.removal.message'),
    action: t('settings.extensions.remove'),
    destructive: true,
  })
}
