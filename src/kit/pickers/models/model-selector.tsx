/*
 * Shows a form field with one chosen model and lets the user pick another, in a popover or, on a
 * phone, in an overlay. The choice belongs to the caller: it comes in as props and leaves through
 * `onChange`, and the state held here is just whether the list is open. Providers come from the
 * config store for the given directory and are narrowed by provider and then by model before the
 * list gets them.
 */
import { useEffect, useState } from 'react'
import { selectProvidersForDirectory } from '../../../config/config-reads'
import { useConfigStore } from '../../../config/config-store'
import type { SelectedModel } from '../../../config/directory-config'
import { loadProviders } from '../../../config/models/load-providers'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { MobileOverlay } from '../../../ui/dialogs/mobile-overlay'
import { Icon } from '../../../ui/icons/icon'
import { Popover, PopoverContent, PopoverTrigger } from '../../../ui/popups/popover'
import { CatalogStatus, fieldClasses, ModelIcon, modelLabel, modelPopoverClasses } from '../picker-parts'
import { useCatalogReadiness } from '../use-catalog-readiness'
import { ModelList } from './model-list'
import { useAutoModelRows } from './use-model-sections'

type ModelSelectorProps = {
  /** Both empty: none is chosen. */
  providerId: string
  modelId: string
  onChange(providerId: string, modelId: string): void
  /** Whose models are offered; left out: those of the active folder. */
  directory?: string | null
  /** Only their models are offered; left out: those of all. */
  providerIds?: readonly string[]
  /** False for models that are not offered. Must not change. */
  isOffered?: (providerId: string, modelId: string) => boolean
  /** Also the automatic model, where the server can choose one for each prompt. */
  offersAuto?: boolean
  /** Shown while none is chosen. */
  placeholder?: string
  className?: string
  'aria-label'?: string
}

/** A model for a form. What the composer uses stays as it is. */
export function ModelSelector(props: ModelSelectorProps) {
  const {
    providerId,
    modelId,
    onChange,
    directory,
    providerIds,
    isOffered,
    offersAuto = false,
    placeholder,
    className,
    'aria-label': name,
  } = props
  const { t } = useI18n()
  const isMobile = useUIStore((state) => state.isMobile)
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, directory))
  const { isReady, isUnavailable } = useCatalogReadiness('models', directory)
  const [isOpen, setOpen] = useState(false)
  // An explicit directory may not have its models loaded yet, so they are requested here and again
  // whenever the directory changes. Null, undefined or an empty string starts no request.
  useEffect(() => {
    if (directory) void loadProviders({ directory, source: 'modelSelector' })
  }, [directory])

  const model = providerId && modelId ? { providerId, modelId } : null
  const title = t('chat.modelControls.selectModel')
  // Looked up in the unfiltered providers, so a chosen model that the filters below leave out
  // still gets its label.
  const label = model ? modelLabel(providers, model, t) : (placeholder ?? title)
  // A chosen model is shown even before the catalogue is ready, though the button stays disabled
  // until then. The click handler is added on phones alone, because elsewhere PopoverTrigger opens
  // the list and a second handler would interfere.
  const trigger = (
    <button
      type="button"
      aria-label={name && t('common.labelled', { label: name, value: label })}
      disabled={!isReady}
      className={mergeClassNames(fieldClasses, className)}
      {...(isMobile && { onClick: () => setOpen(true) })}
    >
      {model || isReady ? (
        <>
          <ModelIcon {...model} />
          <bdi className="truncate">{label}</bdi>
        </>
      ) : (
        <CatalogStatus isUnavailable={isUnavailable} />
      )}
      <Icon name="arrow-down-s" className="ms-auto text-muted-foreground" />
    </button>
  )
  // Keeps the order of `providers`, not that of `providerIds`. An empty array is still a filter
  // and offers nothing.
  const ofProviders = providerIds ? providers.filter(({ id }) => providerIds.includes(id)) : providers
  // Copies each provider, so the records in the store keep their full model lists. A provider
  // whose models are all refused stays, with an empty list.
  const offered = isOffered
    ? ofProviders.map((provider) => ({ ...provider, models: provider.models.filter(({ id }) => isOffered(provider.id, id)) }))
    : ofProviders
  const pick = (chosen: SelectedModel) => {
    onChange(chosen.providerId, chosen.modelId)
    setOpen(false)
  }
  // Called even without `offersAuto`, since a hook may not be conditional; the flag decides below
  // whether the rows are used.
  const autoRows = useAutoModelRows(pick)
  const list = (
    <ModelList
      providers={offered}
      selectedModel={model}
      leadingRows={offersAuto ? autoRows : undefined}
      onSelect={(entry) => {
        // The automatic row calls `pick` directly, so it is not added to the recent models as a
        // listed model is.
        pick(entry)
        useUIStore.getState().addRecentModel(entry.providerId, entry.modelId)
      }}
    />
  )
  if (isMobile)
    return (
      <>
        {trigger}
        <MobileOverlay open={isOpen} title={title} onClose={() => setOpen(false)}>
          {list}
        </MobileOverlay>
      </>
    )
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>{trigger}</PopoverTrigger>
      <PopoverContent aria-label={title} className={modelPopoverClasses}>
        {list}
      </PopoverContent>
    </Popover>
  )
}
