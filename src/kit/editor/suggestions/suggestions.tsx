import type { CSSProperties, Ref, RefObject } from 'react'
import type { ComposerEditorHandle } from '../editor-types'
import { listOwnCommands } from './built-in-commands'
import { CommandAutocomplete } from './command-autocomplete'
import { writeCompletion } from './complete-trigger'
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
  editorRef: RefObject<ComposerEditorHandle | null>
  onMentionConfirmed(path: string): void
  /** Of a command that needs no more words. Its own goes out of the text. */
  onRunCommand?(name: string): void
  onClose(): void
  onNothingToChoose(): void
}

/** The list that belongs to what is being typed. */
export function Suggestions({ trigger, isSide, editorRef, onMentionConfirmed, onRunCommand, ...props }: SuggestionsProps) {
  const list = { ...props, searchQuery: trigger.query }
  const complete = (completion: string, isWritten?: boolean) => {
    if (!editorRef.current) return
    writeCompletion(editorRef.current, trigger, completion, isWritten)
    props.onClose()
  }
  switch (trigger.kind) {
    case 'command':
      return (
        <CommandAutocomplete
          {...list}
          isSide={isSide}
          onCommandSelect={({ name }, completes) => {
            const runs = !completes && listOwnCommands().some((command) => command.name === name && command.runsAtOnce)
            complete(`/${name}`, !runs || !onRunCommand)
            if (runs) onRunCommand?.(name)
          }}
        />
      )
    case 'skill':
      return <SkillAutocomplete {...list} onSkillSelect={(name) => complete(`$${name}`)} />
    case 'snippet':
      return <SnippetAutocomplete {...list} onSnippetSelect={(_, name) => complete(`#${name}`)} />
    case 'mention':
      return (
        <FileMentionAutocomplete
          {...list}
          onAgentSelect={(name) => complete(`@${name}`)}
          onFileSelect={(file) => {
            const path = mentionPathOf(file)
            onMentionConfirmed(path)
            complete(`@${path}`)
          }}
        />
      )
  }
}
