/*
 * Shows where the key of a web search provider comes from, and lets the user add or remove one.
 * `useProviderKey` turns the provider's entry in the snapshot into two pieces, a control for the
 * row and a form below it, and leaves it to the row to place them, as `ConnectableRow` does. The
 * form and the remove button write through the web search store. They don't record the outcome
 * themselves: what the row says next follows from the snapshot it is given.
 */
import { type FormEvent, type ReactNode, useState } from 'react'
import type { NamedProvider, WebSearchConnect, WebSearchCredentialAccess } from '../../../config/catalogues/web-search-credentials'
import { useWebSearchStore, type WebSearchSnapshot } from '../../../config/catalogues/web-search-store'
import { selectProvidersForDirectory } from '../../../config/config-reads'
import { useConfigStore } from '../../../config/config-store'
import { useEnterpriseMode } from '../../../config/enterprise-policy-store'
import { formatList } from '../../../i18n/format-list'
import { useI18n } from '../../../i18n/i18n-provider'
import { StatusBadge } from '../../../ui/badges'
import { Button } from '../../../ui/button'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { IconButton } from '../../../ui/icon-button'
import { Input } from '../../../ui/input'
import { toast } from '../../../ui/toast'
import { SecretField } from '../../../kit/settings/secret-field'
import { SettingsCardRow } from '../../../kit/settings/settings-card'

/** A service that can't be searched with yet. */
export function ConnectableRow({ provider, snapshot }: { provider: NamedProvider; snapshot: WebSearchSnapshot }) {
  const { t } = useI18n()
  const { control, form } = useProviderKey(provider, snapshot)
  const { connect = null, envNames = [] } = snapshot.access?.[provider.id] ?? {}
  const names = formatList(envNames)
  // The note is for providers that can't be connected here. It names the environment variables if
  // there are any, and otherwise says that the key is set elsewhere.
  const note = connect ? undefined : names ? t('settings.webSearch.keys.onlyEnv', { names }) : t('settings.webSearch.keys.elsewhere')
  return (
    <SettingsCardRow label={<bdi>{provider.name}</bdi>} description={note} footer={form}>
      {control}
    </SettingsCardRow>
  )
}

/** What a service's row says of its key, and the form below it. */
export function useProviderKey(provider: NamedProvider, { access }: WebSearchSnapshot): { control: ReactNode; form: ReactNode } {
  const { t } = useI18n()
  const isGoverned = useEnterpriseMode()
  const [isOpen, setOpen] = useState(false)
  // A provider without an entry is treated as unsupported and without a way to connect, so it ends
  // up with neither control nor form.
  const { key, connect, envNames } = access?.[provider.id] ?? { key: { kind: 'unsupported' as const }, connect: null, envNames: [] }
  const isKey = connect?.kind === 'key'
  // The order of the cases matters. A stored key comes before the check for enterprise mode, so it
  // can still be removed there; that mode only takes away the adding of a new one.
  if (key.kind === 'stored') {
    const text = t(isKey ? 'settings.webSearch.keys.saved' : 'settings.webSearch.keys.connected')
    return {
      control: (
        <>
          <StatusBadge tone="success">{text}</StatusBadge>
          <RemoveKeyButton provider={provider} />
        </>
      ),
      form: null,
    }
  }
  // A key from the environment is only named. There is no button, since it isn't stored here.
  if (key.kind === 'env')
    return { control: <StatusBadge>{t('settings.webSearch.keys.fromEnv', { name: key.name })}</StatusBadge>, form: null }
  if (!connect) return { control: null, form: null }
  if (isGoverned) return { control: <StatusBadge>{t('settings.webSearch.keys.enterpriseMode')}</StatusBadge>, form: null }
  // The button and the form take turns. Closing unmounts the form, so what was typed is gone when
  // it is opened again. Because saving closes it too, a key that is removed later brings back the
  // button and not an open form.
  return {
    control: !isOpen && (
      <Button variant="outline" size="sm" onClick={() => setOpen(true)}>
        {t(isKey ? 'settings.webSearch.keys.add' : 'settings.webSearch.keys.connect')}
      </Button>
    ),
    form: isOpen && <WebSearchKeyForm provider={provider} connect={connect} envNames={envNames} onClose={() => setOpen(false)} />,
  }
}

function RemoveKeyButton({ provider: { id, name } }: { provider: NamedProvider }) {
  const { t } = useI18n()
  // Tells whether a provider with the same id is also in the configuration read for no particular
  // directory. If so, the question carries an additional warning.
  const hasModels = useConfigStore((state) => selectProvidersForDirectory(state, null).some((provider) => provider.id === id))
  const remove = async () => {
    const question = {
      title: t('settings.webSearch.keys.removeQuestion', { provider: name }),
      message: hasModels ? t('settings.webSearch.keys.removeWarning', { provider: name }) : undefined,
      action: t('settings.webSearch.keys.remove'),
      destructive: true,
    }
    // `removeKey` runs only after the user has agreed, and the toast appears only if it reports no
    // success. Cancelling does nothing.
    if ((await confirmQuestion.ask(question)) && !(await useWebSearchStore.getState().removeKey(id)))
      toast.error(t('settings.webSearch.toast.keyRemoveFailed'))
  }
  return <IconButton icon="delete-bin" label={t('settings.webSearch.keys.remove')} onClick={() => void remove()} />
}

type WebSearchKeyFormProps = {
  provider: NamedProvider
  connect: WebSearchConnect
  envNames: WebSearchCredentialAccess['envNames']
  onClose: () => void
}

function WebSearchKeyForm({ provider, connect, envNames, onClose }: WebSearchKeyFormProps) {
  const { t } = useI18n()
  const [key, setKey] = useState('')
  // Holds only the fields that have been typed in; the inputs show "" for the others.
  const [values, setValues] = useState<Readonly<Record<string, string>>>({})
  const [isBusy, setBusy] = useState(false)
  const isKey = connect.kind === 'key'
  // Trims the values and drops the blank ones, so a key in `answer` means that the field is filled
  // in: a region of " eu " and a project of "  " leave only the region, as "eu".
  const answer = Object.fromEntries(
    Object.entries(values)
      .map(([name, value]) => [name, value.trim()])
      .filter(([, value]) => value),
  )
  // The secret is required only for a connection of kind "key". `every` is true for an empty list,
  // so another kind without fields is complete from the start.
  const isComplete = (!isKey || key.trim() !== '') && connect.fields.every((field) => !field.required || field.key in answer)
  const save = async (event: FormEvent) => {
    event.preventDefault()
    // Repeats the condition of the submit button, so that the handler itself doesn't save an
    // incomplete form or start a second save during the first.
    if (!isComplete || isBusy) return
    setBusy(true)
    // On success the form closes, so `isBusy` needn't be reset. Otherwise the input stays as it
    // was typed and can be changed and sent again.
    if (await useWebSearchStore.getState().saveKey(provider.id, { key: key.trim(), answer })) return onClose()
    toast.error(t('settings.webSearch.toast.keySaveFailed'))
    setBusy(false)
  }
  // With `noValidate` the browser doesn't hold up a submit because of the "url" inputs;
  // `isComplete` decides alone. The focus goes to the secret if there is one, although it comes
  // after the other fields, and otherwise to the first field.
  return (
    <form
      noValidate
      data-unsaved={key !== '' || Object.keys(answer).length > 0}
      className="flex flex-col gap-3 ps-6"
      onSubmit={(event) => void save(event)}
    >
      {connect.fields.map((field, index) => (
        <label key={field.key} className="flex flex-col gap-1 text-ui">
          <bdi>{field.label}</bdi>
          <Input
            dir="ltr"
            type={field.url ? 'url' : 'text'}
            autoFocus={!isKey && index === 0}
            disabled={isBusy}
            placeholder={field.placeholder ?? undefined}
            value={values[field.key] ?? ''}
            onChange={(event) => setValues({ ...values, [field.key]: event.target.value })}
          />
          {field.description && (
            <span className="text-meta text-muted-foreground">
              <bdi>{field.description}</bdi>
            </span>
          )}
        </label>
      ))}
      {isKey && (
        <SecretField
          autoFocus
          aria-label={t('settings.webSearch.keys.label')}
          placeholder={t('settings.webSearch.keys.label')}
          disabled={isBusy}
          value={key}
          onChange={(event) => setKey(event.target.value)}
        />
      )}
      <div className="flex flex-wrap items-center justify-end gap-2">
        {envNames.length > 0 && (
          <span className="min-w-0 flex-[1_1_12rem] text-meta wrap-anywhere text-muted-foreground">
            {t('settings.webSearch.keys.envHint', { names: formatList(envNames) })}
          </span>
        )}
        <Button variant="ghost" size="sm" disabled={isBusy} onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button type="submit" size="sm" disabled={!isComplete || isBusy}>
          {t('settings.webSearch.keys.save')}
        </Button>
      </div>
    </form>
  )
}
