import type { CSSProperties, Ref } from 'react'
import { listOwnCommands } from './built-in-commands'
import { CommandAutocomplete } from './command-autocomplete'
import { FileMentionAutocomplete } from './file-mention-autocomplete'
import { mentionPathOf } from './mention-results'
import { SkillAutocomplete } from './skill-autocomplete'
import { SnippetAutocomplete } from './snippet-autocomplete'
import type { SuggestionListHandle } from './suggestion-keys'
import type { Trigger } from './triggers'

type SuggestionsProps = {
  ref: Ref<SuggestionListHandle>
  trigger: Trigger
  style: CSSProperties | undefined
  /** The field belongs to a side conversation. */
  isSide: boolean
  onComplete(completion: string): void
  onMentionFile(path: string): void
  /** Of a command that needs no more words. Its own goes out of the text. */
  onRunCommand?(name: string): void
  onClose(): void
  onNothingToChoose(): void
}

/** The list that belongs to what is being typed. */
export function Suggestions({ trigger, isSide, onComplete, onMentionFile, onRunCommand, ...props }: SuggestionsProps) {
  const list = { ...props, searchQuery: trigger.query }
  switch (trigger.kind) {
    case 'command':
      return (
        <CommandAutocomplete
          {...list}
          isSide={isSide}
          onCommandSelect={({ name }, completes) => {
            const runs = !completes && listOwnCommands().some((command) => command.name === name && command.runsAtOnce)
            if (runs && onRunCommand) onRunCommand(name)
            else onComplete(`/${name}`)
          }}
        />
      )
    case 'skill':
      return <SkillAutocomplete {...list} onSkillSelect={(name) => onComplete(`$${name}`)} />
    case 'snippet':
      return <SnippetAutocomplete {...list} onSnippetSelect={(_, name) => onComplete(`#${name}`)} />
    case 'mention':
      return (
        <FileMentionAutocomplete
          {...list}
          onAgentSelect={(name) => onComplete(`@${name}`)}
          onFileSelect={(file) => onMentionFile(mentionPathOf(file))}
        />
      )
  }
}
