import type { SourceControlContext } from '../../contract/source-control'
import { issueStates, pullStates, trackerPeople } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { useDeviceInfo } from '../../runtime/platform'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { SearchInput } from '../../ui/search-input'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { focusInFront } from './focus-in-front'
import { idOfHighlighted } from './item-list'
import type { Browser, ItemKind } from './use-browser'

/** Issues or pull requests, a search and a filter. */
export function BrowserHead({ browser, provider }: { browser: Browser; provider?: SourceControlContext['provider'] }) {
  const { t } = useI18n()
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const { kind, filter, query } = browser
  const states = kind === 'issue' ? issueStates : pullStates
  const people = trackerPeople.filter((one) => kind === 'pull' || one !== 'review-requested')
  const stateLabel = (state: (typeof states)[number]): TranslationKey => `references.picker.filter.state.${state}`
  const summary = [
    t(stateLabel(filter.state as (typeof states)[number])),
    filter.people !== 'any' && t(`references.picker.filter.people.${filter.people}`),
  ]
    .filter(Boolean)
    .join(' · ')
  return (
    <div className="flex flex-wrap items-center gap-2">
      <SettingsSegmentedControl<ItemKind>
        aria-label={t('references.picker.tab.label')}
        value={kind}
        options={[
          { value: 'issue', label: t('references.picker.tab.issues') },
          { value: 'pull', label: t('references.picker.tab.pulls', provider && { provider }) },
        ]}
        onChange={browser.chooseKind}
      />
      <SearchInput
        className="min-w-40 flex-1"
        value={query}
        label={t('references.picker.search')}
        ref={hasTouchOnlyPointer ? undefined : focusInFront}
        aria-activedescendant={idOfHighlighted(browser)}
        onValueChange={browser.search}
      />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="outline" aria-label={t('common.labelled', { label: t('references.picker.filter.label'), value: summary })}>
            <Icon name="filter-3" className="text-muted-foreground" />
            {summary}
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuLabel>{t('references.picker.filter.group.status')}</DropdownMenuLabel>
          <DropdownMenuRadioGroup
            value={filter.state}
            onValueChange={(state) => browser.changeFilter({ state: state as typeof filter.state })}
          >
            {states.map((state) => (
              <DropdownMenuRadioItem key={state} value={state} closeOnClick>
                {t(stateLabel(state))}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
          <DropdownMenuSeparator />
          <DropdownMenuLabel>{t('references.picker.filter.group.people')}</DropdownMenuLabel>
          <DropdownMenuRadioGroup
            value={filter.people}
            onValueChange={(who) => browser.changeFilter({ people: who as typeof filter.people })}
          >
            {people.map((who) => (
              <DropdownMenuRadioItem key={who} value={who} closeOnClick>
                {t(`references.picker.filter.people.${who}`)}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}
