import { type ReactNode, useId } from 'react'
import { AgentSelector } from '../../../kit/pickers/agents/agent-selector'
import { ModelSelector } from '../../../kit/pickers/models/model-selector'
import { formatAgentLabel, formatVariantLabel, isPrimaryAgentMode } from '../../../config/agent-labels'
import { selectProvidersForDirectory } from '../../../config/config-reads'
import { useConfigStore } from '../../../config/config-store'
import { findProviderModel } from '../../../config/models/provider-records'
import type { RoutingAnswer, RoutingCategory } from '../../../contract/routing'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { Input } from '../../../ui/input'
import { Textarea } from '../../../ui/textarea'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { fieldWidth } from '../../../kit/settings/field-width'
import { ThinkingVariantSelect, useThinkingVariants } from '../../../kit/settings/thinking-variant-select'
import { builtInCategory, changeCategory, removeCategory, wordsOf } from './categories'
import { changeRouting } from './routing-edits'

type RoutingCategoryRowProps = {
  category: RoutingCategory
  /** What a built-in category was at first. */
  template: RoutingAnswer['builtins'][number] | null
  expanded: boolean
  onToggle: () => void
}

export function RoutingCategoryRow({ category, template, expanded, onToggle }: RoutingCategoryRowProps) {
  const { t } = useI18n()
  const contentId = useId()
  const name = wordsOf(category, template, t).name || category.id
  return (
    <div>
      <div className="flex items-center gap-3 pe-3.5">
        <button
          type="button"
          aria-expanded={expanded}
          aria-controls={expanded ? contentId : undefined}
          className={mergeClassNames(
            'flex min-h-11 min-w-0 grow items-center gap-2 rounded-lg px-3.5 py-2 text-start hover:bg-hover active:bg-active',
            !category.enabled && 'text-muted-foreground',
          )}
          onClick={onToggle}
        >
          <Icon name={expanded ? 'arrow-down-s' : 'arrow-right-s'} className="shrink-0 text-muted-foreground" />
          <span className="flex min-w-0 grow flex-wrap items-baseline justify-between gap-x-2">
            <bdi className="max-w-full truncate text-ui font-medium">{name}</bdi>
            <span className="max-w-full truncate text-meta text-muted-foreground">
              <Summary category={category} />
            </span>
          </span>
        </button>
        <ToggleSwitch
          aria-label={t('settings.routing.category.enabledAria', { name })}
          checked={category.enabled}
          onCheckedChange={(enabled) => changeRouting(changeCategory(category.id, { enabled }))}
        />
      </div>
      {expanded && (
        <div id={contentId}>
          <CategoryForm category={category} template={template} />
        </div>
      )}
    </div>
  )
}

function Summary({ category: { model, variant, agent } }: { category: RoutingCategory }) {
  const { t } = useI18n()
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, null))
  const variants = useThinkingVariants(model)
  const name = model && (findProviderModel(providers, model.providerID, model.modelID)?.name ?? model.modelID)
  const parts = [name ?? t('settings.routing.category.useFallback'), variant && variants.includes(variant) && formatVariantLabel(variant)]
  return [...parts, agent && formatAgentLabel([], agent)].filter(Boolean).join(' · ')
}

function CategoryForm({ category, template }: Pick<RoutingCategoryRowProps, 'category' | 'template'>) {
  const { t } = useI18n()
  const { id, model } = category
  const words = wordsOf(category, template, t)
  const change = (patch: Partial<RoutingCategory>) => changeRouting(changeCategory(id, patch))
  /** Built-in ones can be brought back. */
  const remove = async () => {
    const question = {
      title: t('settings.routing.category.removeQuestion', { name: words.name || id }),
      action: t('settings.routing.category.remove'),
      destructive: true,
    }
    if (template || !category.description || (await confirmQuestion.ask(question))) changeRouting(removeCategory(id))
  }
  const labels = {
    name: t('settings.routing.category.name'),
    description: t('settings.routing.category.description'),
    model: t('settings.routing.category.model'),
    thinking: t('settings.routing.category.thinking'),
    agent: t('settings.routing.category.agent'),
  }
  return (
    <div className="flex flex-col gap-4 px-3.5 pt-1 pb-4 ps-10">
      <Field label={labels.name}>
        <Input
          aria-label={labels.name}
          maxLength={60}
          placeholder={id}
          value={words.name}
          className={fieldWidth}
          onChange={(event) => change({ ...words, name: event.target.value })}
        />
      </Field>
      <Field label={labels.description}>
        <Textarea
          aria-label={labels.description}
          autoFocus={category.description === ''}
          maxLength={2000}
          placeholder={t('settings.routing.category.descriptionPlaceholder')}
          value={words.description}
          onChange={(event) => change({ ...words, description: event.target.value })}
        />
      </Field>
      <div className="flex flex-wrap gap-x-6 gap-y-4">
        <Field label={labels.model}>
          <div className="flex items-center gap-1">
            <ModelSelector
              aria-label={labels.model}
              providerId={model?.providerID ?? ''}
              modelId={model?.modelID ?? ''}
              onChange={(providerID, modelID) => change({ model: { providerID, modelID }, variant: null })}
            />
            {model && (
              <IconButton
                icon="close"
                label={t('settings.routing.category.chooseFallback')}
                onClick={() => change({ model: null, variant: null })}
              />
            )}
          </div>
        </Field>
        {model && (
          <Field label={labels.thinking}>
            <ThinkingVariantSelect
              aria-label={labels.thinking}
              model={model}
              value={category.variant}
              onChange={(variant) => change({ variant })}
            />
          </Field>
        )}
        <Field label={labels.agent} description={t('settings.routing.category.agentInfo')}>
          <AgentSelector
            aria-label={labels.agent}
            agentName={category.agent ?? ''}
            filter={({ mode }) => isPrimaryAgentMode(mode)}
            onChange={(agent) => change({ agent: agent || null })}
          />
        </Field>
      </div>
      <div className="flex flex-wrap gap-2">
        {template && (
          <Button variant="outline" size="sm" onClick={() => change(builtInCategory(template))}>
            {t('settings.routing.category.reset')}
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={() => void remove()}>
          {t('settings.routing.category.remove')}
        </Button>
      </div>
    </div>
  )
}

function Field({ label, description, children }: { label: string; description?: string; children: ReactNode }) {
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <span className="text-meta font-medium text-muted-foreground">{label}</span>
      {children}
      {description && <span className="text-meta text-muted-foreground">{description}</span>}
    </div>
  )
}
