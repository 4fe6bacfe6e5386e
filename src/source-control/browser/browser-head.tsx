/*
 * Renders the controls above a list: the kind of item, a search field and a filter by state and
 * people. It keeps no values of its own; they are read from the browser it is given, and changes
 * go back through that browser's chooseKind, search and changeFilter, so the head and the list
 * share one state.
 */
import { useRef } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import { issueStates, pullStates, trackerPeople } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { focusForKeys, isPointerAtWork } from '../../ui/finger-at-work'
import { SearchInput } from '../../ui/search-input'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { FilterGroup, FilterMenu } from './filter-menu'
import { focusInFront } from './focus-in-front'
import { idOfHighlighted } from './item-list'
import type { Browser, ItemKind } from './use-browser'

/** Issues or pull requests, a search and a filter. */
export function BrowserHead({ browser, provider }: { browser: Browser; provider?: SourceControlContext['provider'] }) {
  const { t } = useI18n()
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const { kind, filter, query } = browser
  // Gives chooseKind a way to the search field, whose own ref is taken by focusInFront.
  const head = useRef<HTMLDivElement>(null)
  // Whoever works with the mouse goes on to type what they look for. With keys they may want the other kind next.
  const chooseKind = (next: ItemKind) => {
    browser.chooseKind(next)
    const field = head.current?.querySelector('input')
    if (field && isPointerAtWork()) focusForKeys(field)
  }
  // The key is put together from the value, so a new state needs a text of the same name in the
  // translations, and so does a new entry for people below.
  const stateText = (state: typeof filter.state) => t(`references.picker.filter.state.${state}`)
  const peopleText = (people: typeof filter.people) => t(`references.picker.filter.people.${people}`)
  // With a touch-only pointer the field gets no focus on mounting, which would raise the on-screen
  // keyboard. For issues, 'review-requested' is left out of the people. People set to 'any' puts
  // false into `chosen`, so the button then names the state alone.
  return (
    <div ref={head} className="flex flex-wrap items-center gap-2">
      <SettingsSegmentedControl<ItemKind>
        aria-label={t('references.picker.tab.label')}
        value={kind}
        options={[
          { value: 'issue', label: t('references.picker.tab.issues') },
          { value: 'pull', label: t('references.picker.tab.pulls', provider && { provider }) },
        ]}
        onChange={chooseKind}
      />
      <SearchInput
        className="min-w-40 flex-1 max-sm:order-first max-sm:basis-full"
        value={query}
        label={t('references.picker.search')}
        ref={hasTouchOnlyPointer ? undefined : focusInFront}
        aria-activedescendant={idOfHighlighted(browser)}
        onValueChange={browser.search}
      />
      <FilterMenu chosen={[stateText(filter.state), filter.people !== 'any' && peopleText(filter.people)]}>
        <FilterGroup
          label={t('references.picker.filter.group.status')}
          value={filter.state}
          choices={kind === 'issue' ? issueStates : pullStates}
          textOf={stateText}
          onChoose={(state) => browser.changeFilter({ state })}
        />
        <FilterGroup
          label={t('references.picker.filter.group.people')}
          value={filter.people}
          choices={trackerPeople.filter((one) => kind === 'pull' || one !== 'review-requested')}
          textOf={peopleText}
          onChoose={(people) => browser.changeFilter({ people })}
        />
      </FilterMenu>
    </div>
  )
}
