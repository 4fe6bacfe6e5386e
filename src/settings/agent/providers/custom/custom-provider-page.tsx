/*
 * Draws the page on which a custom provider is created or edited, while the draft store holds what
 * is typed. The fields write into the store with changeDraftForm and the page renders again from
 * there, so the draft outlives this component. On submit, ticked discovered models are taken in
 * first, then the form is checked as the store has it by then, and only a form that passes goes to
 * saveCustomProvider. The check runs on each render, but its errors stay hidden until a submit has
 * failed.
 */
import { type FormEvent, useRef, useState } from 'react'
import { useIntegrationsStore } from '../../../../config/models/accounts/integrations-store'
import { validateCustomProviderForm } from '../../../../config/models/custom/check-form'
import {
  beginCustomProvider,
  changeDraft,
  changeDraftForm,
  type CustomProviderDraft,
  discardDraft,
  isDraftTyped,
  useCustomProviderDraft,
} from '../../../../config/models/custom/draft-store'
import { type Protocol, protocols } from '../../../../config/models/custom/protocols'
import { type CustomProviderForm as FormFields, isBlankModelRow } from '../../../../config/models/custom/provider-form'
import { saveCustomProvider } from '../../../../config/models/custom/save-provider'
import { useI18n } from '../../../../i18n/i18n-provider'
import { foldText } from '../../../../lib/fold-text'
import { useDeviceInfo } from '../../../../runtime/platform'
import { useProjectsStore } from '../../../../sessions/projects/projects-store'
import { Button } from '../../../../ui/button'
import { confirmQuestion } from '../../../../ui/dialogs/confirm-question'
import { Input } from '../../../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../../ui/popups/select'
import { SettingsPageFrame } from '../../../../kit/settings/page-frame'
import { SecretField } from '../../../../kit/settings/secret-field'
import { SettingsCard } from '../../../../kit/settings/settings-card'
import { askBeforeUnload } from '../../kit/editing/item-edits'
import { SaveBar } from '../../kit/editing/save-bar'
import { ScopeChoice } from '../../kit/fields/scope-choice'
import { BackButton } from '../back-button'
import { ProviderWords } from '../connecting/provider-words'
import type { ProvidersView } from '../providers-page'
import { useShownProviders } from '../use-shown-providers'
import { CustomHeaders } from './custom-headers'
import { CustomModels } from './custom-models'
import { FormRow } from './form-row'
import { IconChoices } from './icon-choices'

type CustomProviderPageProps = { onOpen: (view: ProvidersView) => void; onBack: () => void }

/** A provider of one's own. What is typed stays until it is saved or discarded, wherever its writer goes meanwhile. */
export function CustomProviderPage({ onOpen, onBack }: CustomProviderPageProps) {
  const { t } = useI18n()
  const draft = useCustomProviderDraft((state) => state.draft)
  // Undefined while there is no draft. The title for editing takes its name from initialForm, so
  // it does not change with each letter that is typed into the name field.
  const edited = draft?.edited
  return (
    <SettingsPageFrame
      title={
        edited
          ? t('settings.providers.page.custom.editTitle', { provider: draft.initialForm.name || edited.id })
          : t('settings.providers.page.custom.title')
      }
      titleLeading={<BackButton onClick={onBack} />}
      description={t('settings.providers.page.custom.description')}
    >
      {draft ? (
        <CustomProviderForm draft={draft} onOpen={onOpen} onBack={onBack} />
      ) : (
        <Button variant="outline" onClick={() => beginCustomProvider()}>
          {t('settings.providers.page.custom.title')}
        </Button>
      )}
    </SettingsPageFrame>
  )
}

/** As an id, a name has only small letters, digits and dashes. In some scripts it has none of them. */
function toProviderId(name: string): string {
  // Each run of other characters becomes one dash, and dashes or underscores at either end are cut
  // off. A folded name of "home lab!" becomes "home-lab-" and then "home-lab". An underscore
  // within the name stays.
  const id = foldText(name)
    .replace(/[^a-z\d_]+/g, '-')
    .replace(/^[-_]+|[-_]+$/g, '')
  // A name in which nothing could be kept still needs an id, hence the fixed one. A blank name
  // gives an empty string instead, so the id field stays empty with it.
  return id || (name.trim() && 'my-provider')
}

/** A row that was never begun states nothing, as long as there is another. */
function listStatedModels({ models }: FormFields): FormFields['models'] {
  // Of three rows with one blank, two remain. If all are blank, the list comes back as it was, so
  // that the check still has a row to judge and to mark.
  const begun = models.filter((model) => !isBlankModelRow(model))
  return begun.length > 0 ? begun : models
}

/**
 * Works on the draft that the page hands down and keeps nothing of the input itself; its only
 * state of its own is whether errors are shown.
 */
function CustomProviderForm({ draft, onOpen, onBack }: CustomProviderPageProps & { draft: CustomProviderDraft }) {
  const { t } = useI18n()
  const { form, edited, isSaving, keyProblem } = draft
  const { hasTouchOnlyPointer } = useDeviceInfo()
  // False until a submit fails, so a form that is still being filled in is not marked. After that
  // the marks follow the typing, since the check runs on each render, and the next submit that
  // passes takes them away.
  const [showsErrors, setShowsErrors] = useState(false)
  const providers = useShownProviders()
  const { integrations, disabledProviders } = useIntegrationsStore()
  // Null when no open project has the draft's directory. The scope then falls back to the one that
  // the edited provider came with: a provider of the user that was switched to "project" counts as
  // "user" again once that project is closed. A new provider has no such scope and keeps the one
  // in the form.
  const project = useProjectsStore(({ projects }) => projects.find(({ path }) => path === draft.directory) ?? null)
  // Nothing new goes into a project that was closed meanwhile.
  const scope = project ? form.scope : (edited?.scope ?? form.scope)

  // These rows have the same order as check.models, because checkForm filters the form in the same
  // way. The pairing by index in modelErrors depends on that.
  const models = listStatedModels(form)
  // Takes the form as an argument because submit has to check a newer one than this render knows.
  // When editing, the provider's own id and its initial form go along, so the check can tell it
  // from the other providers, among which its id is listed as well.
  const checkForm = (checked: FormFields) =>
    validateCustomProviderForm({
      form: { ...checked, models: listStatedModels(checked) },
      existingProviderIDs: [...providers, ...(integrations ?? [])].map(({ id }) => id),
      disabledProviders: disabledProviders.map(({ id }) => id),
      editingProviderID: edited?.id,
      initialForm: edited ? draft.initialForm : undefined,
      listedPackages: providers.map((provider) => provider.package),
    })
  const check = checkForm(form)
  // Handed on through CustomModels. It is null as long as nothing has been put into it, which is
  // why submit calls it with a question mark.
  const addTicked = useRef<() => void>(null)
  const submit = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    // Read at once, because the event has lost its currentTarget by the time the focus is set in a
    // later frame.
    const fields = event.currentTarget
    // The disabled fieldset does not enclose the save bar, so a second submit during saving is
    // stopped here.
    if (isSaving) return
    // Found models that are ticked belong to what is saved.
    addTicked.current?.()
    // The form of this render dates from before addTicked ran, so the store is asked for the
    // current one. Checking the old one would leave the models added just now out of the result.
    const { result } = checkForm(useCustomProviderDraft.getState().draft?.form ?? form)
    // The fallback scope is only worked out while rendering; this writes it into the draft, too.
    if (scope !== form.scope) changeDraftForm({ scope })
    setShowsErrors(!result)
    // The fields get their aria-invalid only in the render that setShowsErrors brings about, hence
    // the wait for a frame. The focus then goes to the first marked field in the order of the
    // page. After a save that did not succeed, the form stays open.
    if (!result) requestAnimationFrame(() => fields.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus())
    else if (await saveCustomProvider(result)) onOpen({ kind: 'provider', id: result.providerID, isNew: true })
  }
  const discard = async () => {
    const question = {
      title: t('settings.providers.page.custom.discardQuestion'),
      action: t('settings.providers.page.custom.discard'),
      destructive: true,
    }
    // A draft into which nothing was typed goes without a question. If the question is declined,
    // the draft and the page stay as they are.
    if (isDraftTyped(draft) && !(await confirmQuestion.ask(question))) return
    // Leaving comes first, because without a draft this page has nothing but the button that
    // begins one.
    onBack()
    discardDraft()
  }
  const changeName = (name: string) => {
    // The id follows the name as long as it is still the one derived from it. With the name "home"
    // and the id "home", typing "home lab" makes the id "home-lab"; once someone has changed the
    // id to "lab", it stays "lab". The id of an existing provider never follows.
    const followsName = !edited && form.providerID === toProviderId(form.name)
    changeDraftForm({ name, ...(followsName && { providerID: toProviderId(name) }) })
  }
  const errors = showsErrors ? check.err : {}
  // Keyed by row and not by position, since blank rows are left out of the check. With a first
  // row, a blank one and a third, check.models[1] belongs to the third.
  const modelErrors = new Map(showsErrors ? models.map(({ row }, index) => [row, check.models[index] ?? {}]) : [])
  return (
    <form noValidate data-unsaved={isDraftTyped(draft) && 'kept'} onSubmit={(event) => void submit(event)}>
      <fieldset disabled={isSaving} className="contents">
        <SettingsCard title={t('settings.providers.page.custom.section.service')}>
          <FormRow label={t('settings.providers.page.custom.name')} error={errors.name}>
            {(labels) => (
              <Input
                {...labels}
                value={form.name}
                // On a phone the keyboard would cover the page.
                autoFocus={!hasTouchOnlyPointer}
                placeholder={t('settings.providers.page.custom.namePlaceholder')}
                onChange={(event) => changeName(event.target.value)}
              />
            )}
          </FormRow>
          <FormRow label={t('settings.providers.page.custom.baseURL')} error={errors.baseURL}>
            {(labels) => (
              <Input
                {...labels}
                dir="ltr"
                inputMode="url"
                value={form.baseURL}
                placeholder={t('settings.providers.page.custom.baseURLPlaceholder')}
                className="not-placeholder-shown:font-mono"
                onChange={(event) => changeDraftForm({ baseURL: event.target.value })}
              />
            )}
          </FormRow>
          <FormRow
            label={t('settings.providers.page.custom.apiKey')}
            description={t(edited?.hasKey ? 'settings.providers.page.custom.apiKeyStored' : 'settings.providers.page.custom.apiKeyHint', {
              'env:NAME': '{env:NAME}',
            })}
          >
            {(labels) => (
              <SecretField
                {...labels}
                // The name of a variable is no secret.
                isRevealed={form.apiKey.startsWith('{')}
                value={form.apiKey}
                placeholder={t('settings.providers.page.auth.apiKeyPlaceholder')}
                onChange={(event) => {
                  changeDraftForm({ apiKey: event.target.value })
                  // The problem belongs to the key that was there before, so its notice below the
                  // form goes as soon as another is typed. It lies beside the form in the draft,
                  // hence the separate call.
                  changeDraft({ keyProblem: null })
                }}
              />
            )}
          </FormRow>
          <FormRow label={t('settings.providers.page.custom.protocol')}>
            {(labels) => (
              <Select value={form.protocol} onValueChange={(protocol) => changeDraftForm({ protocol: protocol as Protocol })}>
                <SelectTrigger {...labels} className="w-full">
                  <SelectValue>{t(`settings.providers.page.custom.protocol.${form.protocol}`)}</SelectValue>
                </SelectTrigger>
                <SelectContent>
                  {protocols.map((protocol) => (
                    <SelectItem key={protocol} value={protocol}>
                      {t(`settings.providers.page.custom.protocol.${protocol}`)}
                    </SelectItem>
                  ))}
                </SelectContent>
              </Select>
            )}
          </FormRow>
        </SettingsCard>
        <CustomModels draft={draft} errors={modelErrors} addTicked={addTicked} />
        <SettingsCard title={t('settings.providers.page.custom.section.more')}>
          <FormRow
            label={t('settings.providers.page.custom.providerID')}
            description={t('settings.providers.page.custom.providerIDHint')}
            error={errors.providerID}
          >
            {(labels) => (
              <Input
                {...labels}
                dir="ltr"
                value={form.providerID}
                readOnly={edited !== null}
                className="font-mono read-only:text-muted-foreground"
                onChange={(event) => changeDraftForm({ providerID: event.target.value })}
              />
            )}
          </FormRow>
          <IconChoices providerId={form.providerID} icon={form.icon} onChange={(icon) => changeDraftForm({ icon })} />
          {edited && <ScopeChoice value={scope} own="user" project={project} onChange={(next) => changeDraftForm({ scope: next })} />}
          {scope === 'project' && (
            <p className="px-3.5 py-2.5 text-meta text-muted-foreground">
              {t('settings.providers.page.custom.projectKey', { 'env:NAME': '{env:NAME}' })}
            </p>
          )}
          <CustomHeaders headers={form.headers} errors={showsErrors ? check.headers : []} />
        </SettingsCard>
      </fieldset>
      {keyProblem !== null && (
        <div className="pt-7">
          <ProviderWords tone="error" title={t('settings.providers.page.custom.authFailure.keyAfterConfig')} words={keyProblem} />
        </div>
      )}
      {(!edited || isDraftTyped(draft) || keyProblem !== null) && (
        <SaveBar
          isDraft={!edited}
          action={t(edited ? 'settings.common.actions.saveChanges' : 'settings.common.actions.create')}
          isSaving={isSaving}
          problem={showsErrors && !check.result ? t('settings.providers.page.custom.error.marked') : null}
          onDiscard={() => void discard()}
        />
      )}
    </form>
  )
}

// Registered once, when this module is loaded, and not by the component. It reads the store
// directly, so a typed draft counts even while another page is open.
askBeforeUnload(() => {
  const { draft } = useCustomProviderDraft.getState()
  return draft !== null && isDraftTyped(draft)
})
