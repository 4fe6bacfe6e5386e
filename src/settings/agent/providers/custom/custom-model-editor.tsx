/*
 * Draws one model of a custom provider as a line that can be opened into a grid of fields. Nothing
 * of the model is kept here: each field reports a patch of just what changed through onChange, and
 * the parent merges it and passes the model back. Whether the line is open is the parent's to
 * decide as well. Numbers and variants stay text as typed, so a half-typed value survives, and the
 * summary on the line makes its own numbers from that text.
 */
import { useId } from 'react'
import type { ModelErrors } from '../../../../config/models/custom/check-form'
import type { CustomModelRow } from '../../../../config/models/custom/provider-form'
import { modalities } from '../../../../config/models/custom/protocols'
import { formatList } from '../../../../i18n/format-list'
import { useI18n } from '../../../../i18n/i18n-provider'
import { formatTokenCount } from '../../../../i18n/token-count'
import { Checkbox } from '../../../../ui/checkbox'
import { mergeClassNames } from '../../../../ui/class-names'
import { IconButton } from '../../../../ui/icon-button'
import { Icon } from '../../../../ui/icons/icon'
import { Input } from '../../../../ui/input'
import { SettingsInfoTooltip } from '../../../../ui/settings/settings-info-tooltip'

/**
 * All state comes from outside. A patch may hold several fields at once, as a ticked box also sets
 * capabilitiesKnown.
 */
type CustomModelEditorProps = {
  model: CustomModelRow
  errors: ModelErrors
  /** Somebody has just asked for it, and goes on typing. */
  isAdded: boolean
  /**
   * The fields are mounted only while this is true, so an added model takes the focus as its panel
   * opens.
   */
  expanded: boolean
  onToggle: () => void
  onChange: (fields: Partial<CustomModelRow>) => void
  onRemove: () => void
}

/** One model of the form: a line that tells what it can do, and all of its fields when it is open. */
export function CustomModelEditor({ model, errors, isAdded, expanded, onToggle, onChange, onRemove }: CustomModelEditorProps) {
  const { t } = useI18n()
  const panelId = useId()
  // Trimmed for display alone; the inputs below get the text as typed, or a space between two
  // words could not be entered.
  const [id, name] = [model.id.trim(), model.name.trim()]
  // The name wins over the id, and a text for untitled models stands in when both are blank. With
  // name "Small" and id "small-1" the line shows both; with the id alone it becomes the title and
  // is not repeated beside it.
  const title = name || id || t('settings.providers.page.custom.models.untitled')
  return (
    <div className="flex flex-col [contain-intrinsic-block-size:auto_3rem] [content-visibility:auto]">
      <div className="flex items-center gap-1 pe-2">
        <button
          type="button"
          aria-expanded={expanded}
          aria-controls={panelId}
          className="flex min-w-0 grow items-center gap-2.5 px-3.5 py-2 text-start hover:bg-hover active:bg-active"
          onClick={onToggle}
        >
          <Icon name={expanded ? 'arrow-down-s' : 'arrow-right-s'} className="shrink-0 text-muted-foreground" />
          <span className="flex min-w-0 flex-col">
            <span className="flex min-w-0 items-baseline gap-2">
              <bdi className={mergeClassNames('truncate text-ui font-medium', !name && !id && 'text-muted-foreground')}>{title}</bdi>
              {name && id && name !== id && (
                <span dir="ltr" className="truncate font-mono text-code text-muted-foreground">
                  {id}
                </span>
              )}
            </span>
            <ModelSummary model={model} />
          </span>
        </button>
        <IconButton
          icon="delete-bin"
          label={t('settings.providers.page.custom.models.remove', { model: title })}
          hasTooltip={false}
          onClick={onRemove}
        />
      </div>
      {expanded && (
        <div id={panelId} className="grid grid-cols-2 gap-x-4 gap-y-3 px-3.5 pt-1 pb-4 max-sm:grid-cols-1">
          <ModelField model={model} field="id" errors={errors} isCode autoFocus={isAdded} onChange={onChange} />
          <ModelField model={model} field="name" errors={errors} onChange={onChange} />
          <ModelField model={model} field="contextWindow" errors={errors} example="128000" onChange={onChange} />
          <ModelField model={model} field="maxOutputTokens" errors={errors} example="16384" onChange={onChange} />
          <VariantsField model={model} onChange={onChange} />
          <Capabilities model={model} list="inputCapabilities" onChange={onChange} />
          <Capabilities model={model} list="outputCapabilities" onChange={onChange} />
          <label className="flex items-center gap-2 text-ui">
            <Checkbox checked={model.tools} onChange={(tools) => onChange({ tools, capabilitiesKnown: true })} />
            {t('settings.providers.page.custom.models.tools')}
          </label>
          {model.metadataSource && (
            <p className="col-span-full text-meta text-muted-foreground">
              {t(`settings.providers.page.custom.discovery.source.${model.metadataSource}`)}
            </p>
          )}
        </div>
      )}
    </div>
  )
}

/**
 * Sums up the model in one line, leaving out whatever is unset. Plain text input goes without
 * saying, and tools are mentioned just when they are off.
 */
function ModelSummary({ model }: { model: CustomModelRow }) {
  const { t } = useI18n()
  // The fields hold text. Empty text becomes 0 and text that is no number becomes NaN; neither is
  // greater than 0, so both drop out below.
  const [context, output] = [Number(model.contextWindow), Number(model.maxOutputTokens)]
  const inputs = model.inputCapabilities.filter((modality) => modality !== 'text')
  // A condition that fails leaves false in the list, and the filter takes it out before joining.
  // With a context window of "128000", an empty output limit and tools on, the first part stays
  // while the output and tools parts are gone, so no stray separator appears.
  const parts = [
    context > 0 && t('settings.providers.page.custom.discovery.contextValue', { value: formatTokenCount(context) }),
    output > 0 && t('settings.providers.page.custom.discovery.outputValue', { value: formatTokenCount(output) }),
    formatList(inputs),
    !model.tools && t('settings.providers.page.custom.models.toolsOff'),
  ].filter(Boolean)
  // Gives false when there is nothing to say, which React renders as nothing, so no empty line is
  // left under the title.
  return parts.length > 0 && <span className="truncate text-meta text-muted-foreground">{parts.join(' · ')}</span>
}

/**
 * What each part of the panel needs: the model to read from and the way to send a patch back.
 */
type FieldProps = Pick<CustomModelEditorProps, 'model' | 'onChange'>

/**
 * Label first, then the placeholder if there is one. The keys double as the list of fields that
 * ModelField can edit, so a key added here must name a text field of the model and have its place
 * in the errors. The const assertion keeps the exact text keys for t.
 */
const fieldTexts = {
  id: ['settings.providers.page.custom.models.idLabel', 'settings.providers.page.custom.models.idPlaceholder'],
  name: ['settings.providers.page.custom.models.nameLabel', 'settings.providers.page.custom.models.namePlaceholder'],
  contextWindow: ['settings.providers.page.custom.models.contextWindow'],
  maxOutputTokens: ['settings.providers.page.custom.models.maxOutputTokens'],
} as const

/**
 * An example does two things: it takes the place of the translated placeholder, and it marks the
 * field as numeric for on-screen keyboards. It does not restrict what can be typed.
 */
type ModelFieldProps = FieldProps & {
  field: keyof typeof fieldTexts
  errors: ModelErrors
  example?: string
  isCode?: boolean
  autoFocus?: boolean
}

/**
 * One labelled text input for any of the fields in fieldTexts. The field name picks the texts, the
 * value, the error and the key of the patch, so typing "8" into an empty maxOutputTokens sends {
 * maxOutputTokens: "8" }, still as text.
 */
function ModelField({ model, field, errors, example, isCode, autoFocus, onChange }: ModelFieldProps) {
  const { t } = useI18n()
  // The number fields have a single text, so placeholder is undefined for them and their example
  // is shown instead.
  const [label, placeholder] = fieldTexts[field]
  // A text key and not a finished sentence; it is translated where it is drawn.
  const error = errors[field]
  // The same field is on the page once for each open model, so the field name would not do as an
  // id.
  const inputId = useId()
  return (
    <div className="flex flex-col gap-1 text-ui">
      <label htmlFor={inputId}>{t(label)}</label>
      <Input
        id={inputId}
        autoFocus={autoFocus}
        aria-describedby={`${inputId}-error`}
        dir={isCode ? 'ltr' : undefined}
        inputMode={example ? 'numeric' : undefined}
        placeholder={example ?? (placeholder && t(placeholder))}
        value={model[field]}
        aria-invalid={error !== undefined}
        className={isCode ? 'not-placeholder-shown:font-mono' : undefined}
        onChange={(event) => onChange({ [field]: event.target.value })}
      />
      {error && (
        <p id={`${inputId}-error`} role="alert" className="text-meta text-error">
          {t(error)}
        </p>
      )}
    </div>
  )
}

/**
 * Variants are edited as one line of text and passed on unsplit. It stands apart from ModelField
 * because it has a tooltip and shows no error.
 */
function VariantsField({ model, onChange }: FieldProps) {
  const { t } = useI18n()
  const id = useId()
  return (
    <div className="col-span-full flex flex-col gap-1 text-ui">
      <span className="flex items-center gap-1">
        <label htmlFor={id}>{t('settings.providers.page.custom.models.variantsLabel')}</label>
        <SettingsInfoTooltip>{t('settings.providers.page.custom.models.variantsInfo')}</SettingsInfoTooltip>
      </span>
      <Input
        id={id}
        dir="ltr"
        placeholder={t('settings.providers.page.custom.models.variantsPlaceholder')}
        value={model.variants}
        onChange={(event) => onChange({ variants: event.target.value })}
      />
    </div>
  )
}

/**
 * A box for each known modality, for either the input or the output list; the name of the list
 * also chooses the label and the key of the patch.
 */
function Capabilities({ model, list, onChange }: FieldProps & { list: 'inputCapabilities' | 'outputCapabilities' }) {
  const { t } = useI18n()
  // The patch carries a whole new list: with text chosen, ticking image sends text and image, and
  // unticking text then sends image alone. Order follows the ticking, not the order of the boxes.
  // Each change also sets capabilitiesKnown, just as the tools box does.
  const chosen = model[list]
  const label = t(`settings.providers.page.custom.models.${list}`)
  return (
    <div role="group" aria-label={label} className="flex flex-col gap-1.5 text-ui">
      {label}
      <span className="flex flex-wrap gap-x-4 gap-y-2">
        {modalities.map((modality) => (
          <label key={modality} className="flex items-center gap-2 text-muted-foreground">
            <Checkbox
              checked={chosen.includes(modality)}
              onChange={(isOn) =>
                onChange({
                  [list]: isOn ? [...chosen, modality] : chosen.filter((other) => other !== modality),
                  capabilitiesKnown: true,
                })
              }
            />
            {modality}
          </label>
        ))}
      </span>
    </div>
  )
}
