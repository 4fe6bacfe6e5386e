/*
 * Draws the controls of the Linear list: a menu of teams and workspaces, a search field and a
 * filter menu. It keeps no state of its own: the selection comes from `browser`, and a choice goes
 * back through `changeFilter`, `chooseWorkspace` or `search`. Only the teams are read here, for
 * the current workspace.
 */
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
import { FilterGroup, FilterMenu } from '../browser/filter-menu'
import { focusInFront } from '../browser/focus-in-front'
import { idOfHighlighted } from '../browser/item-list'
import { useLinearMapping } from './linear-issues'
import type { LinearBrowser } from './use-linear-browser'

/**
 * The order is the one in the menus. `as const` keeps the literal types, so a chosen value fits
 * the filter without a cast.
 */
const groups = {
  status: ['open', 'backlog', 'started', 'completed', 'canceled', 'all'],
  assignee: ['any', 'me', 'unassigned'],
  priority: ['all', 'urgent', 'high', 'medium', 'low', 'none'],
} as const

/**
 * Stands for no particular team in the radio group: it is the value of the first item, and the one
 * marked when no team is found.
 */
const allTeams = ''

/** Whose issues show, a search and a filter. */
export function LinearHead({ browser }: { browser: LinearBrowser }) {
  const { t } = useI18n()
  const { workspace, workspaces, filter, query } = browser
  // Until the mapping is loaded there are no teams, and the team group offers just the choice of
  // all of them.
  const teams = useLinearMapping(workspace && { workspaceId: workspace.id }).value?.teams ?? []
  const { hasTouchOnlyPointer } = useDeviceInfo()
  // A `teamId` that isn't among the teams, as while they load, shows as all teams; the filter
  // itself keeps it.
  const team = teams.find(({ id }) => id === filter.teamId)
  // The workspace is named only where there are several to tell apart. With two workspaces and the
  // team Design in Acme this gives `Acme · Design`, with one workspace just `Design`, as `filter`
  // drops the `false`.
  const place = [workspaces.length > 1 && workspace?.name, team?.name ?? t('linear.allTeams')].filter(Boolean).join(' · ')
  // The keys are built from the filter values, so a new choice in `groups` needs a text of the
  // same name.
  const statusText = (status: typeof filter.status) => t(`linear.status.${status}`)
  const assigneeText = (assignee: typeof filter.assignee) => t(`linear.assignee.${assignee}`)
  const priorityText = (priority: typeof filter.priority) => t(`linear.priority.${priority}`)
  // The filter menu is told the status in every case, but assignee and priority only when they
  // differ from `any` and `all`: open, any and high give a text, `false` and a text. A choice
  // passes just its own field to `changeFilter`. Where touch is the only pointer, the search field
  // goes without `focusInFront`.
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
      <FilterMenu
        chosen={[
          statusText(filter.status),
          filter.assignee !== 'any' && assigneeText(filter.assignee),
          filter.priority !== 'all' && priorityText(filter.priority),
        ]}
      >
        <FilterGroup
          label={t('references.picker.filter.group.status')}
          value={filter.status}
          choices={groups.status}
          textOf={statusText}
          onChoose={(status) => browser.changeFilter({ status })}
        />
        <FilterGroup
          label={t('linear.assignee')}
          value={filter.assignee}
          choices={groups.assignee}
          textOf={assigneeText}
          onChoose={(assignee) => browser.changeFilter({ assignee })}
        />
        <FilterGroup
          label={t('linear.priority')}
          value={filter.priority}
          choices={groups.priority}
          textOf={priorityText}
          onChoose={(priority) => browser.changeFilter({ priority })}
        />
      </FilterMenu>
    </div>
  )
}
