/*
 * Manages the list of models in a custom provider's draft, filled by hand or by asking the service
 * what it has. The models themselves live in the draft store and are changed through
 * changeDraftForm, while this component keeps what concerns the view: the state of the search,
 * which rows are open and which was added last. Found models wait in a review until they are
 * accepted. The list holds a blank row when it has no real model, and the code here sorts such
 * rows out before showing or extending it.
 */
import { type Ref, useState } from 'react'
import { type ModelErrors, readHeaders } from '../../../../config/models/custom/check-form'
import { customModelRowFromDiscovery, discoverCustomProviderModels } from '../../../../config/models/custom/discover-models'
import { changeDraftForm, type CustomProviderDraft, useCustomProviderDraft } from '../../../../config/models/custom/draft-store'
import { blankModelRow, type CustomModelRow, isBlankModelRow } from '../../../../config/models/custom/provider-form'
import type { DiscoveredModel } from '../../../../contract/config'
import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { Icon } from '../../../../ui/icons/icon'
import { Spinner } from '../../../../ui/spinner'
import { SettingsCard } from '../../../../kit/settings/settings-card'
import { explainFailure } from '../../../../sessions/describe-failure'
import { ProviderWords } from '../connecting/provider-words'
import { CustomModelEditor } from './custom-model-editor'
import { DiscoveredModelsReview } from './discovered-models-review'

/**
 * Null, beside these, means that no search has been made or that its result was dismissed. Found
 * models are not part of the form until they are added.
 */
type Discovery = { kind: 'running' } | { kind: 'failed'; reason: string } | { kind: 'found'; models: readonly DiscoveredModel[] }

type CustomModelsProps = {
  draft: CustomProviderDraft
  /** By row. */
  errors: ReadonlyMap<string, ModelErrors>
  /** Set while there are found models to choose from: adds those that are ticked. */
  addTicked: Ref<() => void>
}

/** The models of the form: found by asking the service, or entered by hand. */
export function CustomModels({ draft: { form, edited, directory }, errors, addTicked }: CustomModelsProps) {
  const { t } = useI18n()
  const [discovery, setDiscovery] = useState<Discovery | null>(null)
  const [addedRow, setAddedRow] = useState<string | null>(null)
  // Rows opened by hand or by editing. A row with errors is shown open even if it is not in here.
  const [openRows, setOpenRows] = useState<ReadonlySet<string>>(new Set())
  const { models } = form
  // The models somebody has entered something for. New ones are appended to these, so blank rows
  // fall away.
  const begun = models.filter((model) => !isBlankModelRow(model))

  const discover = async () => {
    setDiscovery({ kind: 'running' })
    // Taken once at the start: the fields can be edited during the request, and the address is
    // compared with the current one afterwards.
    const { baseURL, apiKey, protocol, providerID } = form
    const request = {
      ...(edited && { providerID: edited.id }),
      baseURL,
      apiKey,
      protocol,
      headers: readHeaders(form.headers),
      enrich: true,
      metadataProviderID: providerID,
    }
    // Both ends become a Discovery, so a failure is held back by the same check as a success.
    const next = await discoverCustomProviderModels(request, directory).then(
      (found): Discovery => ({ kind: 'found', models: found }),
      (error: unknown): Discovery => ({ kind: 'failed', reason: explainFailure(error) }),
    )
    // Another address has other models.
    const isStillAsked = useCustomProviderDraft.getState().draft?.form.baseURL === baseURL
    // If the address went from A to B meanwhile, or the draft is gone, the result of A is dropped
    // and the search can be started again. Changes to other fields, such as the key, do not
    // discard it.
    setDiscovery(isStillAsked ? next : null)
  }
  const change = (row: string, fields: Partial<CustomModelRow>) => {
    // One that only an error has opened stays so while the error is mended.
    setOpenRows((open) => new Set([...open, row]))
    // Works on the models present in the store and not on those of this render, so an edit does
    // not undo one made just before it.
    changeDraftForm(({ models: present }) => ({ models: present.map((model) => (model.row === row ? { ...model, ...fields } : model)) }))
  }
  const toggle = (row: string) => {
    // A new set each time, as React would not see a change made inside the old one.
    setOpenRows((open) => new Set(open.has(row) ? [...open].filter((other) => other !== row) : [...open, row]))
  }
  const add = () => {
    const blank = blankModelRow()
    setAddedRow(blank.row)
    // Pressing the button twice without typing leaves one blank row: the models a and blank become
    // a and a new blank.
    changeDraftForm({ models: [...begun, blank] })
    // Without this the new row would stay hidden, since blank rows show only when open or in
    // error.
    setOpenRows((open) => new Set([...open, blank.row]))
  }
  const isRunning = discovery?.kind === 'running'
  // A form without any model has one blank row, which only shows once it is wanted.
  const shown = models.filter((model) => !isBlankModelRow(model) || openRows.has(model.row) || errors.has(model.row))
  return (
    <SettingsCard
      title={t('settings.providers.page.custom.section.models')}
      headerEnd={
        <Button variant="ghost" size="sm" className="-my-1" onClick={add}>
          <Icon name="add" />
          {t('settings.providers.page.custom.models.add')}
        </Button>
      }
    >
      <div className="flex flex-col gap-3 px-3.5 py-2.5">
        <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-2">
          <span className="min-w-0 flex-[1_1_14rem] text-ui text-muted-foreground">
            {t('settings.providers.page.custom.discovery.hint')}
          </span>
          <Button variant="outline" size="sm" disabled={isRunning || !form.baseURL.trim()} onClick={() => void discover()}>
            {isRunning ? <Spinner className="size-3.5" /> : <Icon name="search" className="size-3.5" />}
            {t(isRunning ? 'settings.providers.page.custom.discovery.finding' : 'settings.providers.page.custom.discovery.find')}
          </Button>
        </div>
        {discovery?.kind === 'failed' && (
          <ProviderWords tone="error" title={t('settings.providers.page.custom.discovery.failed')} words={discovery.reason} />
        )}
      </div>
      {discovery?.kind === 'found' && (
        <DiscoveredModelsReview
          models={discovery.models}
          existingIds={begun.map(({ id }) => id.trim())}
          addTicked={addTicked}
          onCancel={() => setDiscovery(null)}
          onAdd={(added) => {
            // With one real model, one blank row and two found models accepted, the form ends up
            // with three. The added rows are not opened.
            changeDraftForm({ models: [...begun, ...added.map(customModelRowFromDiscovery)] })
            // Closes the review, so the same models are not offered again until the next search.
            setDiscovery(null)
          }}
        />
      )}
      {shown.map((model) => (
        <CustomModelEditor
          key={model.row}
          model={model}
          errors={errors.get(model.row) ?? {}}
          isAdded={model.row === addedRow}
          expanded={openRows.has(model.row) || Object.keys(errors.get(model.row) ?? {}).length > 0}
          onToggle={() => toggle(model.row)}
          onChange={(fields) => change(model.row, fields)}
          onRemove={() =>
            changeDraftForm({ models: models.length > 1 ? models.filter(({ row }) => row !== model.row) : [blankModelRow()] })
          }
        />
      ))}
    </SettingsCard>
  )
}
