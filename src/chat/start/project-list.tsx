/*
 * Renders the searchable list inside the project popover. The search text lives here and goes
 * through `useProjectChoices`; what is chosen is reported by `onChoose` or `onAdd`, and the caller
 * closes the popover.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { ProjectRecord } from '../../sessions/projects/projects-store'
import { Command, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'
import { Icon } from '../../ui/icons/icon'
import { useProjectChoices } from './project-choices'
import { ProjectLabel } from './project-label'

/**
 * `selectedId` is never null: a draft without a project passes the id of the chats entry.
 */
type ProjectListProps = { projects: readonly ProjectRecord[]; selectedId: string; onChoose(projectId: string): void; onAdd(): void }

/** The projects that a new session can work in, with a field to search them. */
export function ProjectList({ projects, selectedId, onChoose, onAdd }: ProjectListProps) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  const choices = useProjectChoices(projects, query)
  const search = t('chat.chatInput.draftPicker.searchProjects')
  // `shouldFilter` is off because `choices` is filtered already; a second filter would work on
  // item values, which are ids and not names. It could also hide the add entry, which stays below
  // the matches and remains when there are none. `selectedId` as the default value lets the list
  // begin at the current project.
  return (
    <Command shouldFilter={false} defaultValue={selectedId} label={search} className="bg-transparent">
      <CommandInput placeholder={search} value={query} onValueChange={setQuery} />
      {choices.length === 0 && (
        <p role="status" className="px-3 pt-4 pb-2 text-center text-muted-foreground">
          {t('chat.chatInput.draftPicker.noProjectsFound')}
        </p>
      )}
      <CommandList label={t('chat.chatInput.draftPicker.projectTitle')} className="max-h-72 p-1">
        {choices.map(({ id, project }) => (
          <CommandItem key={id} value={id} aria-current={id === selectedId || undefined} onSelect={() => onChoose(id)}>
            <ProjectLabel project={project} />
            {id === selectedId && <Icon name="check" className="ms-auto" />}
          </CommandItem>
        ))}
        <CommandItem value="add" className="gap-1.5" onSelect={onAdd}>
          <Icon name="folder-add" className="text-muted-foreground" />
          {t('chat.start.addProject')}
        </CommandItem>
      </CommandList>
    </Command>
  )
}
