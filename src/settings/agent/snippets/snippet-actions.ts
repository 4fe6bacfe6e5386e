import { type Snippet, selectSnippetsForDirectory, useSnippetsStore } from '../../../config/catalogues/snippets-store'
import { draftName, keepDraft } from '../kit/editing/drafts'
import { nameNewItem } from '../kit/item-names'

keepDraft(useSnippetsStore, 'snippetDraft')

/** Goes on with the one that is begun, if there is one. */
export function beginSnippet(directory: string | null): void {
  const state = useSnippetsStore.getState()
  const taken = selectSnippetsForDirectory(state, directory).map(({ name }) => name)
  if (!state.snippetDraft) state.setSnippetDraft({ name: nameNewItem('new-snippet', taken), scope: 'global' })
  state.setSelectedSnippet(draftName)
}

/** By which its unsaved changes are known. */
export const snippetEditsOf = (directory: string | null, scope: Snippet['scope'], name: string) => ['snippet', directory, scope, name]

/** Other names of a snippet, as they are typed: between commas, and perhaps with the "#" that they are used with. */
export function readAliases(text: string): string[] {
  return text
    .split(',')
    .map((alias) => alias.trim().replace(/^#/, ''))
    .filter(Boolean)
}
