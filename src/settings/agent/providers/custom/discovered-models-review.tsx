/*
 * Lets someone choose among the models that a service has listed and hands the chosen ones to
 * onAdd. The choice is a set of ids kept apart from the search, so ticks outlast a change of the
 * query, and what is added comes from the whole list and not just from the rows in view. The
 * button at the bottom and the addTicked handle run the same function.
 */
import { type Ref, useImperativeHandle, useState } from 'react'
import type { DiscoveredModel } from '../../../../contract/config'
import { useI18n } from '../../../../i18n/i18n-provider'
import { formatTokenCount } from '../../../../i18n/token-count'
import { Button } from '../../../../ui/button'
import { Checkbox } from '../../../../ui/checkbox'
import { SearchInput } from '../../../../ui/search-input'
import { showWhole } from '../show-whole'

/** From so many on there is a search. */
const manyModels = 8
/** Nobody wants more than that at once, and some services have thousands. */
const mostChosen = 100
/**
 * Limits the rows that are drawn, not those that are matched. Of 250 matches, 200 are drawn and a
 * line below tells of the other 50, yet the button for all of them ticks the hidden ones, too.
 */
const mostShown = 200

type DiscoveredModelsReviewProps = {
  models: readonly DiscoveredModel[]
  /** The models that the form has already. */
  existingIds: readonly string[]
  onAdd: (models: DiscoveredModel[]) => void
  onCancel: () => void
  /** Adds what is ticked. */
  addTicked: Ref<() => void>
}

/** What a service has to offer, to choose from. */
export function DiscoveredModelsReview({ models, existingIds, onAdd, onCancel, addTicked }: DiscoveredModelsReviewProps) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  const existing = new Set(existingIds)
  // Worked out only when the review first appears. With 100 models, all that the form does not
  // have yet start out ticked; with 101, none do. Models that arrive later through the props are
  // not ticked by this.
  const [selected, setSelected] = useState<ReadonlySet<string>>(() => {
    return new Set(models.length > mostChosen ? [] : models.map(({ id }) => id).filter((id) => !existing.has(id)))
  })
  // An empty query is contained in each id, so without a search all models match.
  const wanted = query.trim().toLocaleLowerCase()
  const matching = models.filter(({ id, name, metadata }) => {
    // A name that is missing gives undefined, which counts as no match.
    return [id, name, metadata?.name].some((text) => text?.toLocaleLowerCase().includes(wanted))
  })
  // Models that the form already has can be neither ticked nor unticked, so they are left out
  // here.
  const choosable = matching.map(({ id }) => id).filter((id) => !existing.has(id))
  // The length has to be asked as well, because every() is true for an empty list and the button
  // would then offer to deselect nothing.
  const hasAll = choosable.length > 0 && choosable.every((id) => selected.has(id))
  // Touches only the ids it is given, so ticks outside the current search remain: with a, b and c
  // ticked, turning off b leaves a and c. It builds a new set each time, since React would not
  // render again for the same one.
  const change = (ids: readonly string[], isOn: boolean) => {
    const changed = new Set(ids)
    setSelected(new Set(isOn ? [...selected, ...ids] : [...selected].filter((id) => !changed.has(id))))
  }
  // The button is disabled when nothing is ticked, but a call through addTicked is not, so the
  // size is checked here. The models are passed on in the order of the list, not in that of
  // ticking.
  const add = () => selected.size > 0 && onAdd(models.filter(({ id }) => selected.has(id)))
  // Without a list of dependencies the handle is renewed after each render, so a caller gets the
  // present selection. React clears it when the review goes away.
  useImperativeHandle(addTicked, () => add)
  return (
    <div
      ref={showWhole}
      role="group"
      aria-label={t('settings.providers.page.custom.discovery.review')}
      className="flex flex-col gap-2.5 bg-background px-3.5 py-3"
    >
      <div className="flex items-center justify-between gap-4">
        <span className="flex min-w-0 flex-col">
          <span className="text-ui font-medium">{t('settings.providers.page.custom.discovery.review')}</span>
          <span className="text-meta text-muted-foreground tabular-nums">
            {t('settings.providers.page.custom.discovery.counts', {
              matching: Math.min(matching.length, mostShown),
              total: models.length,
              selected: selected.size,
            })}
          </span>
        </span>
        <Button variant="ghost" size="sm" disabled={choosable.length === 0} onClick={() => change(choosable, !hasAll)}>
          {t(hasAll ? 'settings.providers.page.custom.discovery.deselectAll' : 'settings.providers.page.custom.discovery.selectAll')}
        </Button>
      </div>
      {models.length > manyModels && (
        <SearchInput value={query} label={t('settings.providers.page.models.search')} onValueChange={setQuery} />
      )}
      <div className="max-h-[min(18rem,45vh)] overflow-y-auto rounded-md border border-border bg-elevated p-1">
        {matching.slice(0, mostShown).map((model) => {
          // A model that the form has is shown as ticked whether or not it is in the selection.
          const isAdded = existing.has(model.id)
          return (
            <label
              key={model.id}
              className="flex min-h-8 items-center gap-2.5 rounded-sm px-2 py-1 hover:bg-hover active:bg-active pointer-coarse:min-h-touch"
            >
              <Checkbox checked={isAdded || selected.has(model.id)} disabled={isAdded} onChange={(isOn) => change([model.id], isOn)} />
              <span dir="ltr" className="min-w-0 grow truncate font-mono text-code">
                {model.id}
              </span>
              <span className="shrink-0 text-meta text-muted-foreground">
                <ModelLimits model={model} isAdded={isAdded} />
              </span>
            </label>
          )
        })}
        {matching.length > mostShown && (
          <p className="px-2 py-1.5 text-meta text-muted-foreground">
            {t('settings.providers.page.custom.discovery.more', { count: matching.length - mostShown })}
          </p>
        )}
        {matching.length === 0 && (
          <p role="status" className="px-2 py-1.5 text-ui text-muted-foreground">
            {t('settings.providers.page.models.noMatches')}
          </p>
        )}
      </div>
      <span className="flex justify-end gap-2">
        <Button variant="ghost" size="sm" onClick={onCancel}>
          {t('settings.providers.page.custom.discovery.cancel')}
        </Button>
        <Button size="sm" disabled={selected.size === 0} onClick={add}>
          {t('settings.providers.page.custom.discovery.importSelected', { count: selected.size })}
        </Button>
      </span>
    </div>
  )
}

function ModelLimits({ model: { limit, metadata }, isAdded }: { model: DiscoveredModel; isAdded: boolean }) {
  const { t } = useI18n()
  if (isAdded) return t('settings.providers.page.custom.discovery.alreadyAdded')
  // The model's own limit goes before the one in its metadata. A limit that is missing or 0 is
  // filtered out below, so the separator appears only between two values that are both there.
  const context = limit?.context ?? metadata?.limit?.context
  const output = limit?.output ?? metadata?.limit?.output
  return [
    context && t('settings.providers.page.custom.discovery.contextValue', { value: formatTokenCount(context) }),
    output && t('settings.providers.page.custom.discovery.outputValue', { value: formatTokenCount(output) }),
  ]
    .filter(Boolean)
    .join(' · ')
}
