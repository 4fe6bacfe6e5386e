/*
 * Draws one pill for each model of the prompt at `draft.active`, and behind them a picker that
 * adds another. Nothing is kept here. A click goes up from a pill as a variant or a step of one,
 * becomes a new draft through the functions of `parallel-draft`, and leaves through `onChange`.
 * Edits address a model by its position in the list, so they must be applied to the same draft
 * that was drawn.
 */
import { formatVariantLabel } from '../../config/agent-labels'
import { useConfigStore } from '../../config/config-store'
import { findProviderModel, modelThinkingVariants } from '../../config/models/provider-records'
import { useI18n } from '../../i18n/i18n-provider'
import { ModelSelector } from '../../kit/pickers/models/model-selector'
import { ModelIcon } from '../../kit/pickers/picker-parts'
import { VariantMenu } from '../../kit/pickers/variant-menu'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { IconButton } from '../../ui/icon-button'
import { DropdownMenu, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { addModel, changeCount, type ParallelDraft, type ParallelModel, setModelVariant } from './parallel-draft'

type ModelChipsProps = { draft: ParallelDraft; directory: string; addLabel?: string; onChange(draft: ParallelDraft): void }

/** The models that get the prompt that shows, and where one more is added. */
export function ModelChips({ draft, directory, addLabel, onChange }: ModelChipsProps) {
  // Provider, model and variant are enough for a key because equal entries are merged in the
  // draft. An empty choice from the menu is stored as undefined: models are compared strictly, and
  // '' beside undefined would stay two entries. Clearing `high` on a model with one attempt,
  // beside the same model without a variant and with two, leaves one pill with ×3.
  return (
    <>
      {draft.variants[draft.active]!.models.map((model, position) => (
        <ModelChip
          key={`${model.providerID} ${model.modelID} ${model.variant}`}
          model={model}
          onVariant={(variant) => onChange(setModelVariant(draft, position, variant || undefined))}
          onCount={(by) => onChange(changeCount(draft, position, by))}
        />
      ))}
      <AddModel directory={directory} label={addLabel} onAdd={(model) => onChange(addModel(draft, model))} />
    </>
  )
}

/**
 * `onCount(-1)` at a count of 1 takes the model out of the prompt, since `changeCount` drops what
 * reaches 0.
 */
type ModelChipProps = { model: ParallelModel; onVariant(variant: string): void; onCount(by: 1 | -1): void }

function ModelChip({ model: { providerID, modelID, displayName, variant, count }, onVariant, onCount }: ModelChipProps) {
  const { t } = useI18n()
  const known = useConfigStore(({ providers }) => findProviderModel(providers, providerID, modelID))
  // With no variants to offer the menu is left out; a variant that the draft already holds stays
  // in it all the same.
  const variants = modelThinkingVariants(known)
  // The name stored when the model was picked comes first, so the pill keeps it even if the
  // provider list no longer has the model.
  const model = displayName ?? known?.name ?? modelID
  return (
    <span className="flex h-7 min-w-0 items-center gap-1 rounded-full border ps-2.5 pe-1 text-ui pointer-coarse:h-9">
      <ModelIcon providerId={providerID} modelId={modelID} />
      <bdi className="truncate">{model}</bdi>
      {variants.length > 0 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="ghost" size="xs" className="px-1 font-normal" aria-label={t('chat.parallel.models.thinking', { model })}>
              {variant ? formatVariantLabel(variant) : t('chat.modelControls.default')}
            </Button>
          </DropdownMenuTrigger>
          <VariantMenu variants={variants} value={variant ?? ''} onChange={onVariant} />
        </DropdownMenu>
      )}
      {/* It has its place from the start: the buttons behind it must not move under the pointer that counts up. */}
      <span className={mergeClassNames('text-muted-foreground tabular-nums', count === 1 && 'invisible')}>×{count}</span>
      <IconButton
        icon="subtract"
        label={t('chat.parallel.models.decrement', { model })}
        className="size-6 rounded-full"
        onClick={() => onCount(-1)}
      />
      <IconButton
        icon="add"
        label={t('chat.parallel.models.increment', { model })}
        className="size-6 rounded-full"
        onClick={() => onCount(1)}
      />
    </span>
  )
}

/**
 * There is no count to hand over: `addModel` starts with 1, or raises the count of an equal entry
 * by 1.
 */
type AddModelProps = { directory: string; label?: string; onAdd(model: Omit<ParallelModel, 'count'>): void }

/** Where a model is added to others. */
function AddModel({ directory, label, onAdd }: AddModelProps) {
  const { t } = useI18n()
  const add = (providerID: string, modelID: string) => {
    // The list is read at the moment of the pick, so this part need not draw again when providers
    // change. No variant is set: picking a model that is there only as `high` gives a second pill,
    // while picking one that is there without a variant counts that one up. The automatic model
    // leaves the draft as it was.
    onAdd({ providerID, modelID, displayName: findProviderModel(useConfigStore.getState().providers, providerID, modelID)?.name })
  }
  return (
    <ModelSelector
      placeholder={label ?? t('chat.parallel.models.add')}
      providerId=""
      modelId=""
      directory={directory}
      className="h-7 rounded-full text-muted-foreground pointer-coarse:h-9"
      onChange={add}
    />
  )
}
