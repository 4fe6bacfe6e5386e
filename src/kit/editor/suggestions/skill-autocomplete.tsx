/*
 * Lists the skills of the suggestion directory that fit the query. An effect asks the store to
 * load them, the selector reads what is there, and the rows follow as the store changes; choosing
 * one passes its name to the caller.
 */
import { useEffect, useMemo } from 'react'
import { selectSkillsForDirectory, useSkillsStore } from '../../../config/catalogues/skills-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { StatusBadge } from '../../../ui/badges'
import { filterSuggestions } from './command-suggestions'
import { RowDescription } from './row-description'
import { SuggestionList, type SuggestionListProps } from './suggestion-list'
import { useSuggestionDirectory } from './use-composer-directory'

export function SkillAutocomplete({ searchQuery, onSkillSelect, ...list }: SuggestionListProps & { onSkillSelect(name: string): void }) {
  const { t } = useI18n()
  const directory = useSuggestionDirectory()
  const skills = useSkillsStore((state) => selectSkillsForDirectory(state, directory))
  // Runs again for another directory. The void keeps the loader's result from React, which would
  // take a returned value for a cleanup function.
  useEffect(() => void useSkillsStore.getState().loadSkills(directory), [directory])
  const found = useMemo(() => filterSuggestions(skills, searchQuery), [skills, searchQuery])
  // The list is not told of a running search, so Enter on an empty one goes on to the editor
  // instead of waiting for skills. Name, scope and source make up the key together, since a name
  // may occur in more than one scope.
  return (
    <SuggestionList
      {...list}
      searchQuery={searchQuery}
      label={t('chat.skillAutocomplete.label')}
      wantedHeight={240}
      rows={found.map(({ name, scope, source, description }) => ({
        key: `${name} ${scope} ${source}`,
        render: (isSelected) => (
          <>
            <bdi className="max-w-3/5 shrink-0 truncate font-medium">{name}</bdi>
            <RowDescription description={description} isSelected={isSelected} />
            <StatusBadge tone={scope === 'project' ? 'info' : 'success'}>{scope}</StatusBadge>
            <StatusBadge>{source}</StatusBadge>
          </>
        ),
        choose: () => onSkillSelect(name),
      }))}
      note={found.length === 0 && t('chat.skillAutocomplete.empty')}
      footer={t('chat.autocomplete.keyboardHint')}
    />
  )
}
