/*
 * Puts together the page of one provider from two sources: the list of shown providers and the
 * integrations in their store. Either may lack the provider, so each section appears by what was
 * found. Connecting runs from a form or sign-in through `finish`, which refreshes the providers,
 * to `goOn`, which reveals the waiting message and lets ProvidersPage move the focus.
 * Disconnecting asks first and then returns to the grid. Going back and sending the waiting
 * message both pass through `leaveForms`, which takes the action to run as its callback.
 */
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { disconnectProvider, refreshProviders, worksWithoutAccounts } from '../../../config/models/accounts/change-accounts'
import { findKeyMethod, type IntegrationRecord, listSignInMethods } from '../../../config/models/accounts/integrations'
import { useIntegrationsStore } from '../../../config/models/accounts/integrations-store'
import { needsNoKey } from '../../../config/models/accounts/provider-status'
import { signInKey, useSignInStore } from '../../../config/models/accounts/sign-ins'
import { looksLikeCustomProvider } from '../../../config/models/custom/provider-form'
import type { ProviderRecord } from '../../../config/models/provider-records'
import { formatList } from '../../../i18n/format-list'
import { useI18n } from '../../../i18n/i18n-provider'
import { useRefusedMessage } from '../../../shell/refused-message'
import { useUIStore } from '../../../shell/ui-store'
import { leaveForms } from '../../../shell/unsaved-forms'
import { Button } from '../../../ui/button'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { toast } from '../../../ui/toast'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { BackButton } from './back-button'
import { ApiKeyForm } from './connecting/api-key-form'
import { IntegrationSignIn } from './connecting/sign-in-methods'
import { editCustomProvider } from './custom/edit-provider'
import { ProviderAccounts } from './provider-accounts'
import { ProviderModels } from './provider-models'
import type { ProvidersView } from './providers-page'
import { ProviderMark } from './tiles'
import { useShownProviders } from './use-shown-providers'

type ProviderPageProps = {
  providerId: string
  /** The form for one's own providers has led here. */
  isMadeNow?: boolean
  onOpen: (view: ProvidersView) => void
  onBack: () => void
  /** What it was connected with may be gone from the page, and the focus with it. */
  onConnected: () => void
}

/** One provider: its accounts, ways to connect it, its models, and the way out. */
export function ProviderPage({ providerId, isMadeNow = false, onOpen, onBack, onConnected }: ProviderPageProps) {
  const { t } = useI18n()
  // The prop gives just the first value. ProvidersPage keys this page by provider id, so opening
  // another provider starts with fresh state; connecting on this page sets it to true later.
  const [isNew, setNew] = useState(isMadeNow)
  const provider = useShownProviders().find(({ id }) => id === providerId)
  // A provider may name an integration with an id other than its own. One that is not in the list
  // yet has no record to ask, so its own id is used for the lookup.
  const integrationID = provider?.integrationID ?? providerId
  const { integrations, hasFailed } = useIntegrationsStore()
  const integration = integrations?.find(({ id }) => id === integrationID)
  // Empty names are passed over as well, so the title is never blank while there is an id.
  const name = provider?.name || integration?.name || providerId
  // One source is enough to know the provider. When neither has it, the message depends on the
  // integrations: loaded means it is gone, otherwise a failed load is told apart from one still
  // running.
  const isKnown = provider !== undefined || integration !== undefined
  // Being in the list counts as connected even without an account, as with a provider that needs
  // no key. An integration alone counts from its first connection on; with none, or no integration
  // at all, there is nothing to disconnect.
  const isConnected = provider !== undefined || Boolean(integration?.connections.length)
  const goOn = () => {
    // Rendered at once, because onConnected looks for the `data-next-step` button straight away.
    // With an ordinary state update the button of WaitingMessage would not be in the document yet,
    // and the focus would go to the heading.
    flushSync(() => setNew(true))
    onConnected()
  }
  const edit = async (edited: ProviderRecord) => {
    // The form opens when this resolves to true; otherwise the page stays as it is.
    if (await editCustomProvider(edited, integration)) onOpen({ kind: 'custom' })
  }
  return (
    <SettingsPageFrame
      title={name}
      titleLeading={
        <>
          <BackButton onClick={() => void leaveForms(onBack)} />
          <ProviderMark providerId={providerId} className="size-7" />
        </>
      }
      headerEnd={
        provider &&
        looksLikeCustomProvider(provider) && (
          <Button variant="outline" size="sm" onClick={() => void edit(provider)}>
            {t('settings.providers.page.edit')}
          </Button>
        )
      }
    >
      {!isKnown && (
        <p role="status" className="text-ui text-muted-foreground">
          {t(
            integrations
              ? 'settings.providers.page.gone'
              : hasFailed
                ? 'settings.providers.grid.loadFailed'
                : 'settings.providers.page.state.loading',
          )}
        </p>
      )}
      {isNew && provider && <WaitingMessage />}
      {integration && integration.connections.length > 0 && <ProviderAccounts connections={integration.connections} />}
      {integration && (
        <ConnectMethods providerId={providerId} name={name} provider={provider} integration={integration} onConnected={goOn} />
      )}
      {provider && <ProviderModels provider={provider} />}
      {isConnected && <Disconnect providerId={providerId} name={name} provider={provider} integration={integration} onDone={onBack} />}
    </SettingsPageFrame>
  )
}

/** For whoever was led here by a message that there was no model to answer. */
function WaitingMessage() {
  const { t } = useI18n()
  const message = useRefusedMessage((state) => state.message)
  // Being led here is not enough: the message must still be waiting at the time of rendering, or
  // there is nothing to offer.
  if (!message?.isWaiting()) return null
  // Runs as the callback of leaveForms. The settings close before the message is sent.
  const send = () => {
    useUIStore.getState().setSettingsDialogOpen(false)
    message.send()
  }
  return (
    <SettingsCard>
      <SettingsCardRow label={t('settings.providers.page.waiting.title')}>
        <Button size="sm" data-next-step="" onClick={() => void leaveForms(send)}>
          {t('settings.providers.page.waiting.send')}
        </Button>
      </SettingsCardRow>
    </SettingsCard>
  )
}

type ConnectMethodsProps = {
  providerId: string
  name: string
  provider: ProviderRecord | undefined
  integration: IntegrationRecord
  onConnected: () => void
}

function ConnectMethods({ providerId, name, provider, integration, onConnected }: ConnectMethodsProps) {
  const { t } = useI18n()
  const { id: integrationID, connections, methods } = integration
  const keyMethod = findKeyMethod(integration)
  const signInMethods = listSignInMethods(integration)
  // These can be named to the user but not filled in here, so they do not count as a way to
  // connect in `hasNone`. A method of another type adds nothing to the list.
  const variables = methods.flatMap((method) => (method.type === 'env' ? method.names : []))
  const hasNone = !keyMethod && signInMethods.length === 0
  const hasAccount = connections.length > 0
  const [isOpen, setOpen] = useState(false)
  const directory = useIntegrationsStore((state) => state.directory)
  // The sign-in is held in a store under integration and directory, not in this component. One
  // under way therefore keeps the card unfolded even after the page was left and opened again,
  // when `isOpen` is back to false.
  const isSigningIn = useSignInStore((state) => state[signInKey(integrationID, directory)] !== undefined)
  // The order matters: the refresh is awaited so that the provider can be in the list by the time
  // onConnected runs. Called earlier, the page might have no provider to show the waiting message
  // for.
  const finish = async () => {
    setOpen(false)
    await refreshProviders()
    onConnected()
  }
  // A usable provider gets a folded row instead of the forms. With an account and a key method,
  // the row shows first, pressing its button unfolds the card, and `finish` folds it again.
  // Without an account where a key is needed, the card is open from the start.
  const isUsable = hasAccount || needsNoKey(provider, integration)
  // Nothing could be added and nothing is missing. When the provider is not usable, the card below
  // is still shown and says that there are no methods.
  if (isUsable && hasNone) return null
  if (isUsable && !isOpen && !isSigningIn) {
    return (
      <SettingsCard>
        <SettingsCardRow
          label={t(hasAccount ? 'settings.providers.page.connectMore' : 'settings.providers.page.auth.apiKeyLabel')}
          description={hasAccount && t('settings.providers.page.connectMoreHint')}
        >
          <Button variant="outline" size="sm" onClick={() => setOpen(true)}>
            {t('settings.providers.page.connectMoreAction')}
          </Button>
        </SettingsCardRow>
      </SettingsCard>
    )
  }
  // The key field takes the focus just when the user has unfolded the card. A card that is open
  // from the start, or through a running sign-in, leaves the focus where it is.
  return (
    <SettingsCard title={t(hasAccount ? 'settings.providers.page.connectMore' : 'settings.providers.page.connectTitle')}>
      {keyMethod && (
        <ApiKeyForm
          providerId={providerId}
          providerName={name}
          integrationID={integrationID}
          method={keyMethod}
          autoFocus={isOpen}
          onSaved={finish}
        />
      )}
      {signInMethods.length > 0 && (
        <IntegrationSignIn integrationID={integrationID} name={name} methods={signInMethods} directory={directory} onConnected={finish} />
      )}
      {hasNone && <p className="px-3.5 py-2.5 text-ui text-muted-foreground">{t('settings.providers.page.noMethods')}</p>}
      {variables.length > 0 && (
        <p className="px-3.5 py-2.5 text-meta text-muted-foreground">
          {t('settings.providers.page.connectEnv', { names: formatList(variables) })}
        </p>
      )}
    </SettingsCard>
  )
}

type DisconnectProps = {
  providerId: string
  name: string
  provider: ProviderRecord | undefined
  integration: IntegrationRecord | undefined
  onDone: () => void
}

function Disconnect({ providerId, name, provider, integration, onDone }: DisconnectProps) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  // Also tells whether the page is still there: React sets the ref to null when the button is
  // removed.
  const button = useRef<HTMLButtonElement>(null)
  const disconnect = async () => {
    setBusy(true)
    try {
      // Asked before the question, since the answer decides its wording, and passed on to
      // disconnectProvider so that what is done matches what was agreed to.
      const switchesOff = await worksWithoutAccounts(providerId, provider, integration)
      // The user has left the page meanwhile.
      if (!button.current) return
      const isAgreed = await confirmQuestion.ask({
        title: t('settings.providers.disconnect.question', { provider: name }),
        message: t(switchesOff ? 'settings.providers.disconnect.messageSwitchOff' : 'settings.providers.disconnect.message'),
        action: t('settings.providers.disconnect.action'),
        destructive: true,
      })
      // Declining, like leaving early above, still passes through `finally`, so the button can be
      // pressed again.
      if (!isAgreed) return
      // The success message and the return to the grid wait for this. If it throws, the user stays
      // on the page with an error message and may try again.
      await disconnectProvider(providerId, integration, { switchesOff })
      toast.success(t('settings.providers.page.toast.providerDisconnected', { provider: name }))
      onDone()
    } catch (error) {
      console.error('Failed to disconnect provider:', error)
      toast.error(t('settings.providers.page.toast.providerDisconnectFailed'))
    } finally {
      setBusy(false)
    }
  }
  return (
    <SettingsCard>
      <SettingsCardRow label={t('settings.providers.disconnect.title')} description={t('settings.providers.disconnect.description')}>
        <Button ref={button} variant="destructive" size="sm" disabled={isBusy} onClick={() => void disconnect()}>
          {t('settings.providers.disconnect.action')}
        </Button>
      </SettingsCardRow>
    </SettingsCard>
  )
}
