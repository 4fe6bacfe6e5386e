/*
 * Lists a provider's connections, with actions to activate, rename or remove those that are stored
 * credentials. Changes go through one runner that blocks the other actions meanwhile and reports
 * failures. The rows are drawn from the connections prop alone, so a change shows only once its
 * owner passes a new list.
 */
import { type FormEvent, type ReactNode, useState } from 'react'
import { activateAccount, removeAccount, renameAccount } from '../../../config/models/accounts/change-accounts'
import type { IntegrationConnection, IntegrationCredential } from '../../../config/models/accounts/integrations'
import { useI18n } from '../../../i18n/i18n-provider'
import { StatusBadge } from '../../../ui/badges'
import { Button } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { openExternalLink } from '../../../ui/external-link'
import { IconButton } from '../../../ui/icon-button'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { Input } from '../../../ui/input'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../ui/popups/dropdown-menu'
import { selectText } from '../../../ui/select-text'
import { Spinner } from '../../../ui/spinner'
import { toast } from '../../../ui/toast'
import { SettingsCard } from '../../../kit/settings/settings-card'

/**
 * Typed as a Record, so a new method without an icon does not compile.
 */
const icons: Record<IntegrationCredential['method'], IconName> = { oauth: 'user-3', external: 'terminal-box', key: 'key' }

/** The accounts that OpenCode has with a provider. */
export function ProviderAccounts({ connections }: { connections: readonly IntegrationConnection[] }) {
  const { t } = useI18n()
  // One change at a time: while this is set, the buttons and menus of all the rows are disabled,
  // and the spinner appears only in the row with this id.
  const [busyId, setBusyId] = useState<string | null>(null)
  // A single id, so beginning to rename one account closes the form of another.
  const [renamedId, setRenamedId] = useState<string | null>(null)
  // Variables from the environment are not counted. One account beside a variable therefore gets
  // no badge for being active, which takes at least two accounts.
  const credentials = connections.filter((connection) => connection.type === 'credential')
  // The order of the list is kept, as the first of these is the active one. With a unused, b and
  // c, b is active, c can be switched to, and a has only its menu.
  const usable = credentials.filter(({ unused }) => !unused)
  // OpenCode works with the one that it lists first.
  const activeId = usable[0]?.id

  // Takes a function and not a promise, so the row is marked as busy before the change begins.
  const run = async (id: string, change: () => Promise<void>) => {
    setBusyId(id)
    // Catching here lets the code go on to release the rows after a failure, too, and lets callers
    // leave the promise alone.
    await change().catch((error: unknown) => {
      console.error('Failed to change the account:', error)
      toast.error(t('settings.providers.accounts.failed'))
    })
    setBusyId(null)
  }
  // The question comes before run, so no row is blocked while it is open.
  const remove = async ({ id, label }: IntegrationCredential) => {
    const question = {
      title: t('settings.providers.accounts.removeQuestion', { account: label }),
      message: t('settings.providers.accounts.removeMessage'),
      action: t('settings.providers.accounts.remove'),
      destructive: true,
    }
    if (await confirmQuestion.ask(question)) await run(id, () => removeAccount(id))
  }

  return (
    <SettingsCard title={t('settings.providers.accounts.title')}>
      {connections.map((connection) => {
        // A variable of the environment has no id and no method, so its row goes by its name and
        // offers no actions.
        if (connection.type === 'env') {
          return (
            <AccountRow key={connection.name} icon="terminal-box" connection={connection}>
              <AccountTexts name={connection.name} isCode detail={t('settings.providers.accounts.environment')} />
            </AccountRow>
          )
        }
        const { id, label, method, unused = false } = connection
        return (
          <AccountRow key={id} icon={icons[method]} isMuted={unused} connection={connection}>
            {renamedId === id ? (
              <AccountRenameForm
                initial={label}
                onCancel={() => setRenamedId(null)}
                onSave={(name) => {
                  // The form closes at once and does not wait for the request. Until the
                  // connections arrive anew, the row shows the former label, which is also what
                  // remains after a failure.
                  setRenamedId(null)
                  void run(id, () => renameAccount(id, name))
                }}
              />
            ) : (
              <>
                <AccountTexts name={label} detail={t(`settings.providers.accounts.method.${method}${unused ? 'Unused' : ''}`)} />
                {id === activeId && credentials.length > 1 && (
                  <StatusBadge tone="success">{t('settings.providers.accounts.active')}</StatusBadge>
                )}
                {id !== activeId && !unused && (
                  <Button
                    variant="outline"
                    size="sm"
                    aria-label={t('settings.providers.accounts.useAria', { account: label })}
                    disabled={busyId !== null}
                    onClick={() => void run(id, () => activateAccount(id))}
                  >
                    {busyId === id && <Spinner className="size-3.5" />}
                    {t('settings.providers.accounts.use')}
                  </Button>
                )}
                <DropdownMenu>
                  <DropdownMenuTrigger asChild>
                    <IconButton
                      icon="more-2"
                      label={t('settings.providers.accounts.menuAria', { account: label })}
                      hasTooltip={false}
                      disabled={busyId !== null}
                    />
                  </DropdownMenuTrigger>
                  <DropdownMenuContent align="end">
                    <DropdownMenuItem onSelect={() => setRenamedId(id)}>
                      <Icon name="pencil" />
                      {t('settings.providers.accounts.rename')}
                    </DropdownMenuItem>
                    <DropdownMenuItem variant="destructive" onSelect={() => void remove(connection)}>
                      <Icon name="delete-bin" />
                      {t('settings.providers.accounts.remove')}
                    </DropdownMenuItem>
                  </DropdownMenuContent>
                </DropdownMenu>
              </>
            )}
          </AccountRow>
        )
      })}
    </SettingsCard>
  )
}

type AccountRowProps = { icon: IconName; isMuted?: boolean; connection: IntegrationConnection; children: ReactNode }

/**
 * The frame that both kinds of connection share. A status is shown below whatever the row
 * contains, so the warning and its sign-in button stay in view during renaming.
 */
function AccountRow({ icon, isMuted = false, connection, children }: AccountRowProps) {
  const { t } = useI18n()
  const { status } = connection
  const account = connection.type === 'env' ? connection.name : connection.label
  // Held in a constant, so that the check for a missing address still counts for the compiler
  // inside the click handler.
  const url = status?.url
  return (
    <div className="flex flex-col gap-2 px-3.5 py-2.5">
      <div className={mergeClassNames('flex min-h-8 items-center gap-3 pointer-coarse:min-h-touch', isMuted && 'text-muted-foreground')}>
        <Icon name={icon} className="shrink-0 text-muted-foreground" />
        {children}
      </div>
      {status && (
        <div className="flex flex-wrap items-center justify-between gap-2 ps-7 text-ui text-warning">
          <bdi>{status.message || t('settings.providers.card.status.reauthNeeded')}</bdi>
          {url && (
            <Button
              variant="outline"
              size="sm"
              aria-label={t('settings.providers.accounts.signInAria', { account })}
              onClick={() => void openExternalLink(url)}
            >
              {t('settings.providers.accounts.signIn')}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}

function AccountTexts({ name, detail, isCode = false }: { name: string; detail?: string; isCode?: boolean }) {
  // A detail that only repeats the name is left out. The bdi elements keep a name in another
  // writing direction from disturbing the text around it.
  return (
    <span className="flex min-w-0 grow flex-col">
      <bdi className={mergeClassNames('truncate', isCode ? 'font-mono text-code' : 'text-ui font-medium')}>{name}</bdi>
      {detail && detail !== name && <bdi className="text-meta text-muted-foreground">{detail}</bdi>}
    </span>
  )
}

type AccountRenameFormProps = { initial: string; onSave: (label: string) => void; onCancel: () => void }

/**
 * Holds the typed name until it is saved or given up. Each renaming mounts it anew, so the text
 * starts from the label at that moment and a cancelled attempt leaves nothing behind.
 */
function AccountRenameForm({ initial, onSave, onCancel }: AccountRenameFormProps) {
  const { t } = useI18n()
  const [text, setText] = useState(initial)
  const submit = (event: FormEvent) => {
    event.preventDefault()
    const label = text.trim()
    // An empty or unchanged name ends the renaming without a request. " Work " is saved as "Work",
    // but if the label was "Work" already, it counts as unchanged.
    if (!label || label === initial) onCancel()
    else onSave(label)
  }
  // Compared without trimming, so even an added space marks the form as unsaved.
  return (
    <form data-unsaved={text !== initial} className="flex min-w-0 grow items-center gap-2" onSubmit={submit}>
      <Input
        autoFocus
        inputSize="compact"
        aria-label={t('settings.providers.accounts.nameAria')}
        value={text}
        onFocus={selectText}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return
          // Keeps the key from reaching handlers further up, so that Escape ends the renaming and
          // does not also close what surrounds it.
          event.stopPropagation()
          onCancel()
        }}
      />
      <Button type="submit" variant="outline" size="sm">
        {t('settings.providers.accounts.save')}
      </Button>
      <Button variant="ghost" size="sm" onClick={onCancel}>
        {t('settings.providers.page.actions.cancel')}
      </Button>
    </form>
  )
}
