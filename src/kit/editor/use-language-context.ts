/*
 * Gathers from the stores which words a prompt field recognises, as one object that keeps its
 * identity until one of its parts changes. The first hook knows only snippets and attachments and
 * leaves the other sets empty. The second builds on it for a folder: it starts the loading, and
 * what arrives in the stores comes back through its selectors and replaces those empty sets.
 */
import { useEffect, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { selectCommandsForDirectory, useCommandsStore } from '../../config/catalogues/commands-store'
import { useConfigStore } from '../../config/config-store'
import { selectSkillsForDirectory, useSkillsStore } from '../../config/catalogues/skills-store'
import { useSnippetsStore } from '../../config/catalogues/snippets-store'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { useThemeSystem } from '../../theme/theme-system'
import type { ComposerLanguageContext } from './editor-types'
import { listOwnCommands } from './suggestions/built-in-commands'
import { mentionableAgents } from './suggestions/mentionable-agents'

/**
 * One empty set for every field, read-only because they share it.
 */
const nothing: ReadonlySet<string> = new Set()

/** What every prompt field recognises: snippets, and the attachments of the composer that it is for. */
export function useCommentLanguageContext(
  identity: DraftIdentity | null,
  pendingAttachmentFilenames?: ReadonlySet<string>,
): ComposerLanguageContext {
  const snippets = useSnippetsStore((state) => state.snippets)
  // The selector builds a new array at each run. The shallow comparison keeps the former one while
  // the names are equal; otherwise the memo below would be made anew with each change of the
  // store.
  const attachmentFilenames = useComposerInputStore(
    useShallow((state) => (identity ? selectAttachedFiles(state, identity).map(({ filename }) => filename) : [])),
  )
  const fileIconVariant = useThemeSystem().currentTheme.metadata.variant
  // Names and aliases share one set in lower case, so whoever looks a word up has to lower it too:
  // "Fix" with the alias "FX" gives "fix" and "fx".
  return useMemo(
    () => ({
      inputMode: 'normal',
      knownAgentNames: nothing,
      confirmedMentions: nothing,
      knownSlashNames: nothing,
      knownSnippetTriggers: new Set(snippets.flatMap(({ name, aliases }) => [name, ...aliases]).map((name) => name.toLowerCase())),
      attachmentFilenames,
      pendingAttachmentFilenames,
      fileIconVariant,
    }),
    [snippets, attachmentFilenames, pendingAttachmentFilenames, fileIconVariant],
  )
}

type ComposerWords = Pick<ComposerLanguageContext, 'inputMode' | 'folder' | 'confirmedMentions'> & {
  /** Null: nothing can be attached. */
  identity: DraftIdentity | null
  directory: string | null | undefined
}

/** What the composer recognises in a folder. Its commands, skills and snippets are read as soon as OpenCode answers. */
export function useLanguageContext({ identity, inputMode, folder, confirmedMentions, directory }: ComposerWords): ComposerLanguageContext {
  const common = useCommentLanguageContext(identity)
  const agents = useConfigStore((state) => state.agents)
  // Both have to hold. A lost connection turns this false, and its return runs the effect below
  // again.
  const isReady = useConfigStore((state) => state.isInitialized && state.isConnected)
  const commands = useCommandsStore((state) => selectCommandsForDirectory(state, directory))
  const skills = useSkillsStore((state) => selectSkillsForDirectory(state, directory))

  useEffect(() => {
    if (!isReady) return
    // `getState` reaches the actions without subscribing to the store.
    void useCommandsStore.getState().loadCommands(directory)
    void useSkillsStore.getState().loadSkills(directory)
    void useSnippetsStore.getState().loadSnippets()
  }, [isReady, directory])

  // `common` has to come first: the fields behind it override its mode and its empty sets.
  return useMemo(
    () => ({
      ...common,
      inputMode,
      folder,
      confirmedMentions,
      knownAgentNames: new Set(mentionableAgents(agents).map(({ name }) => name)),
      knownSlashNames: new Set([...listOwnCommands(), ...commands].map(({ name }) => name)),
      knownSkillNames: new Set(skills.map(({ name }) => name)),
    }),
    [common, inputMode, folder, confirmedMentions, agents, commands, skills],
  )
}
