/*
 * Lets somebody pick a project from a searchable popover or sheet and hands the record to
 * onChoose, without storing the choice itself. Whether it is open and what is typed are local
 * state; the projects come from useProjectsStore, and the caller says which one carries the check
 * mark.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { projectName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { Button } from '../../ui/button'
import { fuzzyFilter } from '../../ui/fuzzy'
import { Icon } from '../../ui/icons/icon'
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'
import { PopoverOrSheet } from '../../ui/popups/popover-or-sheet'

type ProjectSelectProps = { label: string; project: ProjectRecord; onChoose(project: ProjectRecord): void }

/** Nothing where there is no choice. */
export function ProjectSelect({ label, project, onChoose }: ProjectSelectProps) {
  const { t } = useI18n()
  const { isMobile } = useDeviceInfo()
  const projects = useProjectsStore((state) => state.projects)
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  // This has to stay below the hooks: the number of projects can change while the component is
  // mounted, and React needs the same hooks at each render.
  if (projects.length < 2) return null
  // Opening and closing both go through here and clear the query, so the list does not open again
  // narrowed down by old words.
  const change = (open: boolean) => {
    setOpen(open)
    setQuery('')
  }
  const trigger = (
    <Button variant="outline" role="combobox" aria-expanded={isOpen} aria-label={label} className="max-w-56 min-w-0 font-normal">
      <bdi className="truncate">{projectName(project)}</bdi>
      <Icon name="arrow-down-s" className="text-muted-foreground" />
    </Button>
  )
  // The rows are already narrowed down by fuzzyFilter, which looks at name and path. Their values
  // are ids, which typed words would hardly match, so Command's own filter is off.
  return (
    <PopoverOrSheet trigger={trigger} open={isOpen} onOpenChange={change} title={label} className="w-72">
      <Command
        // A sheet takes a press with the mouse for the start of a swipe, and the item would never hear of the click.
        data-base-ui-swipe-ignore
        shouldFilter={false}
        defaultValue={project.id}
        label={label}
        className={
          isMobile ? 'h-auto max-h-[60dvh] bg-transparent' : 'max-h-[min(24rem,var(--available-height))] rounded-none bg-transparent'
        }
      >
        <CommandInput
          value={query}
          onValueChange={setQuery}
          placeholder={t('chat.chatInput.draftPicker.searchProjects')}
          autoFocus={!isMobile}
        />
        <CommandList label={label}>
          <CommandEmpty>{t('chat.chatInput.draftPicker.noProjectsFound')}</CommandEmpty>
          {fuzzyFilter(projects, query, (each) => [projectName(each), each.path]).map((each) => (
            <CommandItem
              key={each.id}
              value={each.id}
              onSelect={() => {
                // The list is closed by hand after the choice, through the same function as
                // elsewhere, so that the query is cleared too.
                onChoose(each)
                change(false)
              }}
            >
              <bdi className="min-w-0 flex-1 truncate" title={each.path}>
                {projectName(each)}
              </bdi>
              {each.id === project.id && <Icon name="check" className="shrink-0" />}
            </CommandItem>
          ))}
        </CommandList>
      </Command>
    </PopoverOrSheet>
  )
}
