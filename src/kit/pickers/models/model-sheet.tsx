/*
 * Renders the searchable model list of the phone sheet: leading rows, the automatic model, then
 * sections of models whose rows can unfold chips for thinking variants. What is chosen, and what a
 * pick changes, is decided by the `choice` passed in; local state covers the query, the opened
 * providers and the one unfolded row. Typing refilters the sections and folds the row, and a pick
 * closes the sheet if `choice.pickModel` accepts it.
 */
import { useState } from 'react'
import { formatVariantLabel } from '../../../config/agent-labels'
import type { ChosenVariant } from '../../../config/choices/selection-store'
import type { SelectedModel } from '../../../config/directory-config'
import type { ModelMetadata } from '../../../config/models/model-metadata'
import { autoModel } from '../../../contract/auto-model'
import { useI18n } from '../../../i18n/i18n-provider'
import { toggleSetMember } from '../../../lib/collections'
import { Button } from '../../../ui/button'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { ModelIcon, SheetRow } from '../picker-parts'
import { ModelStar, SectionTitle } from './list-parts'
import { formatContextSize, metadataOf } from './model-facts'
import { readModelPickerRows } from './model-picker-rows'
import { matchesModelQuery, modelKey, type ModelListEntry } from './model-sections'
import type { ModelChoice } from './use-model-choice'
import { useAutoModelAvailable, useModelSections } from './use-model-sections'

/**
 * The contract spells its keys `providerID` and `modelID`, while `isShown` and `pickModel` compare
 * `providerId` and `modelId`.
 */
const auto = { providerId: autoModel.providerID, modelId: autoModel.modelID }
/**
 * Counts variants without the default chip: a model with six shows the default, four variants and
 * the button for more.
 */
const mostVariantChips = 4

type ModelSheetProps = { choice: ModelChoice; isWindowChoice: boolean; onClose(): void; onMoreVariants(model: SelectedModel): void }

/** The models on a phone: providers open one by one, and a model unfolds its thinking variants. */
export function ModelSheetContent({ choice, isWindowChoice, onClose, onMoreVariants }: ModelSheetProps) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  // Opens the section of the current provider on the first render, for instance `provider:acme`.
  // The strings must match the section keys from `useModelSections`. Later changes of the model
  // open nothing by themselves.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set([`provider:${choice.model?.providerId}`]))
  // Holds a row key, not a model key: the same model can stand under the favourites and under its
  // provider, and just the pressed row should unfold. A single value also means that unfolding one
  // row folds the other.
  const [unfolded, setUnfolded] = useState<string | null>(null)
  const sections = useModelSections(choice.providers, query)
  // The hook has to stay on the left of `&&`. After the query match it would be skipped for some
  // queries, and React needs the same hooks on each render.
  const offersAuto = useAutoModelAvailable() && matchesModelQuery([t('chat.modelControls.autoModel')], query)
  // These rows belong to the window's own choice, so a sheet for a separate selection has none.
  // They are searched by label like the models.
  const leading = (isWindowChoice ? readModelPickerRows(onClose) : []).filter(({ label }) => matchesModelQuery([label], query))
  const search = (text: string) => {
    setQuery(text)
    setUnfolded(null)
  }
  // Copies the two ids because list entries carry more fields than that. An omitted variant leaves
  // it to `pickModel` to keep what the row showed, while null asks for the default. When the pick
  // is refused the sheet stays open.
  const pick = ({ providerId, modelId }: SelectedModel, variant?: ChosenVariant) =>
    choice.pickModel({ providerId, modelId }, variant) && onClose()
  const variantLabel = (variant: string | null | undefined) => (variant ? formatVariantLabel(variant) : t('chat.modelControls.default'))

  // `key` identifies the row within its section and doubles as the value of `unfolded`. `hasLogo`
  // is false under a provider heading, which already tells whose models these are; a spacer then
  // keeps the labels aligned.
  const renderRow = (entry: ModelListEntry, key: string, hasLogo: boolean) => {
    const variants = choice.variantsOf(entry)
    const isUnfolded = unfolded === key
    // Without variants this is `false`, which React renders as nothing, so such a row can't be
    // unfolded.
    const toggle = variants.length > 0 && (
      <Button
        variant="ghost"
        size="touch"
        className="gap-0.5 px-2 text-meta font-normal"
        aria-expanded={isUnfolded}
        aria-label={t(isUnfolded ? 'chat.modelControls.hideThinkingModes' : 'chat.modelControls.showThinkingModes')}
        onClick={() => setUnfolded(isUnfolded ? null : key)}
      >
        {/* In large text the name of the model needs the room. */}
        <span className="@max-[15rem]:hidden">{variantLabel(choice.variantFor(entry))}</span>
        <Icon name={isUnfolded ? 'arrow-up-s' : 'arrow-down-s'} className="size-3.5" />
      </Button>
    )
    // Rows off screen are skipped in layout and painting, with 3rem reserved until their real size
    // is known, which keeps long lists quick. Among the chips null stands for the default, so an
    // undefined result of `variantFor` is turned into null before the comparison; otherwise the
    // default chip would not appear pressed.
    return (
      <div key={key} className="[contain-intrinsic-size:auto_3rem] [content-visibility:auto]">
        <SheetRow
          isChosen={choice.isShown(entry)}
          onClick={() => pick(entry)}
          after={
            <>
              {toggle}
              <ModelStar model={entry} className="size-touch" />
            </>
          }
        >
          {hasLogo ? <ModelIcon providerId={entry.providerId} /> : <span className="w-3.5 shrink-0" />}
          <span className="flex min-w-0 flex-col items-start">
            <bdi className="max-w-full truncate">{entry.label}</bdi>
            <ModelBadges metadata={metadataOf(entry)} />
          </span>
        </SheetRow>
        {isUnfolded && (
          <div className="flex flex-wrap gap-1.5 ps-7 pt-1 pb-2">
            {[null, ...variants.slice(0, mostVariantChips)].map((variant) => (
              <Button
                key={variant}
                variant="chip"
                aria-pressed={variant === (choice.variantFor(entry) ?? null)}
                onClick={() => pick(entry, variant)}
              >
                {variantLabel(variant)}
              </Button>
            ))}
            {variants.length > mostVariantChips && (
              <Button variant="chip" aria-label={t('chat.modelControls.moreThinkingModes')} onClick={() => onMoreVariants(entry)}>
                {t('chat.modelControls.more')}
              </Button>
            )}
          </div>
        )}
      </div>
    )
  }

  return (
    <div className="@container flex flex-col gap-1">
      <div className="flex h-touch items-center gap-2 rounded-lg border ps-3 focus-within:border-focus">
        <Icon name="search" className="text-muted-foreground" />
        <input
          aria-label={t('chat.modelControls.searchProvidersOrModels')}
          placeholder={t('chat.modelControls.searchProvidersOrModels')}
          className="h-full min-w-0 flex-1 text-markdown outline-none"
          value={query}
          onChange={({ target }) => search(target.value)}
        />
        {query && (
          <Button variant="ghost" size="touch" aria-label={t('chat.modelControls.clearSearch')} onClick={() => search('')}>
            <Icon name="close" />
          </Button>
        )}
      </div>
      {leading.map(({ key, icon, label, onSelect }) => (
        <SheetRow key={key} onClick={onSelect}>
          <Icon name={icon} />
          {label}
        </SheetRow>
      ))}
      {offersAuto && (
        <SheetRow isChosen={choice.isShown(auto)} onClick={() => pick(auto)}>
          <ModelIcon {...auto} />
          {t('chat.modelControls.autoModel')}
        </SheetRow>
      )}
      {sections.map((section) => {
        // A search opens each remaining section, so that no match hides behind a folded provider.
        // Spaces alone do not count as a search. `expanded` is left untouched meanwhile, and
        // clearing the query brings back the former folding.
        const folds = section.kind === 'provider' && !query.trim()
        const isOpen = !folds || expanded.has(section.key)
        const title = (
          <span className="flex min-w-0 flex-1 items-center gap-2 text-meta font-medium text-muted-foreground">
            <SectionTitle section={section} />
            {section.kind === 'provider' && section.provider.id === choice.model?.providerId && (
              <span className="text-primary">{t('chat.modelControls.current')}</span>
            )}
          </span>
        )
        return (
          <section key={section.key}>
            {folds ? (
              <SheetRow aria-expanded={isOpen} onClick={() => setExpanded(toggleSetMember(expanded, section.key))}>
                {title}
                <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="text-muted-foreground" />
              </SheetRow>
            ) : (
              <h3 className="flex p-2">{title}</h3>
            )}
            {isOpen && section.entries.map((entry) => renderRow(entry, `${section.key} ${modelKey(entry)}`, section.kind !== 'provider'))}
          </section>
        )
      })}
      {sections.length + leading.length === 0 && !offersAuto && (
        <p role="status" className="py-6 text-center text-muted-foreground">
          {t('chat.modelControls.noProvidersOrModelsFound')}
        </p>
      )}
    </div>
  )
}

/**
 * The keys are used three times: to look in the model's input modalities, to find the icon and to
 * build the translation key. A new kind therefore needs a translation too.
 */
const modalityIcons = { image: 'file-image', pdf: 'file-pdf', audio: 'volume-up', video: 'play' } as const

function ModelBadges({ metadata }: { metadata: ModelMetadata }) {
  const { t } = useI18n()
  const size = formatContextSize(metadata)
  // Each entry says whether it applies, and missing metadata counts as no. The icon name serves as
  // the React key below, so no two badges may share an icon.
  const badges: [isTrue: boolean | undefined, icon: IconName, label: string][] = [
    [metadata.tool_call, 'tools', t('chat.modelControls.capability.toolCalling')],
    [metadata.reasoning, 'brain-ai-3', t('chat.modelControls.capability.reasoning')],
    ...(Object.keys(modalityIcons) as (keyof typeof modalityIcons)[]).map((kind): (typeof badges)[number] => {
      return [metadata.modalities?.input?.includes(kind), modalityIcons[kind], t(`chat.fileAttachment.modality.${kind}`)]
    }),
  ]
  // The size is set left to right so that number and unit keep their order in right-to-left
  // languages.
  return (
    <span className="flex flex-wrap items-center gap-x-1.5 text-micro text-muted-foreground">
      {size && <span dir="ltr">{size} ctx</span>}
      {badges.map(
        ([isTrue, icon, label]) =>
          isTrue && (
            <span key={icon} title={label}>
              <Icon name={icon} aria-label={label} className="size-3" />
            </span>
          ),
      )}
    </span>
  )
}
