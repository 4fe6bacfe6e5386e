import { useI18n } from '../../i18n/i18n-provider'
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
import { focusInFront } from '../browser/focus-in-front'
import { idOfHighlighted } from '../browser/item-list'
import { useLinearMapping } from './linear-issues'
import type { LinearBrowser } from './use-linear-browser'

const groups = {
  status: ['open', 'backlog', 'started', 'completed', 'canceled', 'all'],
  assignee: ['any', 'me', 'unassigned'],
  priority: ['all', 'urgent', 'high', 'medium', 'low', 'none'],
} as const

const allTeams = ''

/** Whose issues show, a search and a filter. */
export function LinearHead({ browser }: { browser: LinearBrowser }) {
  const { t } = useI18n()
  const { workspace, workspaces, filter, query } = browser
  const teams = useLinearMapping(workspace && { workspaceId: workspace.id }).value?.teams ?? []
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const team = teams.find(({ id }) => id === filter.teamId)
  const place = [workspaces.length > 1 && workspace?.name, team?.name ?? t('linear.allTeams')].filter(Boolean).join(' · ')
  const summary = [
    t(`linear.status.${filter.status}`),
    filter.assignee !== 'any' && t(`linear.assignee.${filter.assignee}`),
    filter.priority !== 'all' && t(`linear.priority.${filter.priority}`),
  ]
    .filter(Boolean)
    .join(' · ')
  return (
    <div className="flex flex-wrap items-center gap-2">
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="outline" aria-label={t('common.labelled', { label: t('linear.team'), value: place })} className="max-w-64">
            <Icon name="linear" className="text-muted-foreground" />
            <bdi className="truncate">{place}</bdi>
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start">
          <DropdownMenuLabel>{t('linear.team')}</DropdownMenuLabel>
          <DropdownMenuRadioGroup
            value={team?.id ?? allTeams}
            onValueChange={(id) => browser.changeFilter({ teamId: (id as string) || undefined })}
          >
            <DropdownMenuRadioItem value={allTeams} closeOnClick>
              {t('linear.allTeams')}
            </DropdownMenuRadioItem>
            {teams.map(({ id, name }) => (
              <DropdownMenuRadioItem key={id} value={id} closeOnClick>
                <bdi>{name}</bdi>
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
          {workspaces.length > 1 && (
            <>
              <DropdownMenuSeparator />
              <DropdownMenuLabel>{t('linear.workspace')}</DropdownMenuLabel>
              <DropdownMenuRadioGroup value={workspace?.id} onValueChange={browser.chooseWorkspace}>
                {workspaces.map(({ id, name }) => (
                  <DropdownMenuRadioItem key={id} value={id} closeOnClick>
                    <bdi>{name}</bdi>
                  </DropdownMenuRadioItem>
                ))}
              </DropdownMenuRadioGroup>
            </>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      <SearchInput
        className="min-w-40 flex-1 max-sm:order-first max-sm:basis-full"
        value={query}
        label={t('linear.search')}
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
          <FilterChoices
            value={filter.status}
            choices={groups.status}
            textOf={(each) => t(`linear.status.${each}`)}
            onChoose={(status) => browser.changeFilter({ status })}
          />
          <DropdownMenuSeparator />
          <DropdownMenuLabel>{t('linear.assignee')}</DropdownMenuLabel>
          <FilterChoices
            value={filter.assignee}
            choices={groups.assignee}
            textOf={(each) => t(`linear.assignee.${each}`)}
            onChoose={(assignee) => browser.changeFilter({ assignee })}
          />
          <DropdownMenuSeparator />
          <DropdownMenuLabel>{t('linear.priority')}</DropdownMenuLabel>
          <FilterChoices
            value={filter.priority}
            choices={groups.priority}
            textOf={(each) => t(`linear.priority.${each}`)}
            onChoose={(priority) => browser.changeFilter({ priority })}
          />
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}

type FilterChoicesProps<Choice extends string> = {
  value: Choice
  choices: readonly Choice[]
  textOf(choice: Choice): string
  onChoose(choice: Choice): void
}

function FilterChoices<Choice extends string>({ value, choices, textOf, onChoose }: FilterChoicesProps<Choice>) {
  return (
    <DropdownMenuRadioGroup value={value} onValueChange={(next) => onChoose(next as Choice)}>
      {choices.map((each) => (
        <DropdownMenuRadioItem key={each} value={each} closeOnClick>
          {textOf(each)}
        </DropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  )
}
