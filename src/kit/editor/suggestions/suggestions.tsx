import { type CSSProperties, type Ref, type RefObject, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import { playKey } from '../../../ui/keys-ahead'
import type { ComposerEditorHandle } from '../editor-types'
import { listOwnCommands } from './built-in-commands'
import { CommandAutocomplete } from './command-autocomplete'
import { writeCompletion } from './complete-trigger'
import { FileMentionAutocomplete } from './file-mention-autocomplete'
import { holdKey } from './hold-key'
import { mentionPathOf } from './mention-results'
import { SkillAutocomplete } from './skill-autocomplete'
import { SnippetAutocomplete } from './snippet-autocomplete'
import { passKeyToList, type SuggestionListHandle } from './suggestion-keys'
import type { Trigger } from './triggers'

export type SuggestionsHandle = {
  /** Answers whether the list took the key. */
  handleKeyDown(event: KeyboardEvent): boolean
  /** Something was chosen before the list had it. That still comes, though the user writes on. */
  isAwaited(): boolean
}

type SuggestionsProps = {
  ref: Ref<SuggestionsHandle>
  trigger: Trigger
  style: CSSProperties | undefined
  /** The field belongs to a side conversation. */
  isSide: boolean
  editorRef: RefObject<ComposerEditorHandle | null>
  onMentionConfirmed(path: string): void
  /** Of a command that needs no more words. Its own goes out of the text. */
  onRunCommand?(name: string): void
  onClose(): void
}

/** The list that belongs to what is being typed. */
export function Suggestions({ ref, trigger, isSide, editorRef, onMentionConfirmed, onRunCommand, ...props }: SuggestionsProps) {
  const listRef = useRef<SuggestionListHandle>(null)
  const { start, query } = trigger
  const end = start + 1 + query.length
  const isAwaited = () => Boolean(listRef.current?.isChoosing()) && editorRef.current?.getText(start + 1, end) === query

  const letKeysGo = useRef<ReturnType<typeof holdKey>>(null)
  useLayoutEffect(() => () => letKeysGo.current?.(true), [trigger])
  useImperativeHandle(ref, () => ({
    isAwaited,
    handleKeyDown(event) {
      if (event.key === 'Escape' || !isAwaited()) return passKeyToList(event, listRef.current)
      // The key is for the text with what was chosen.
      letKeysGo.current = holdKey(event)
      return letKeysGo.current !== null
    },
  }))

  const complete = (completion: string, isWritten?: boolean) => {
    if (!editorRef.current) return
    // Before the text changes: the next word may have a list of its own by now.
    props.onClose()
    writeCompletion(editorRef.current, trigger, completion, isWritten)
  }
  const list = {
    ...props,
    ref: listRef,
    searchQuery: query,
    /** The key was meant for the editor then, and comes before all that was written since. Tab only ends the word. */
    onNothingToChoose(first: KeyboardEvent) {
      const editor = editorRef.current
      if (!editor) return
      const caret = editor.getSelection().end
      const since = editor.getText(end, caret)
      if (first.key === 'Tab' || (since && caret !== editor.getValue().length)) return complete(editor.getText(start, end))
      if (since) editor.replaceRange(end, caret, '')
      // The keys behind it wait until the list of what was written since is there.
      props.onClose()
      playKey(first)
      // A message that could not go out is still there.
      const isLeft = editor.getSelection().end === end
      editor.insertText(isLeft && since ? ` ${since}` : since)
    },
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
