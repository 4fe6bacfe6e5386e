/*
 * Puts the command palette, the help dialog and the window's key handlers around two small chats,
 * so that shortcuts can be tried without a server. On mount the page fills the shared stores with
 * an agent, models and busy sessions, and enters a message search and a selection offer of its
 * own. The keys then act on those stores, and the page prints the resulting choice, stop request
 * and field size as text. The selection offer is the exception: it lives in a module variable and
 * is written straight into the DOM.
 */
import { useEffect, useRef, type ComponentProps } from 'react'
import { CommandPalette } from '../../app/palette/command-palette'
import { HelpDialog } from '../../app/help/help-dialog'
import { useGlobalShortcuts } from '../../app/keys/use-global-shortcuts'
import { useComposerShortcuts } from '../../chat/composer/use-composer-shortcuts'
import { useModelChoice } from '../../kit/pickers/models/use-model-choice'
import { useShownChoice } from '../../kit/pickers/shown-choices'
import { changeDirectoryConfig, useConfigStore } from '../../config/config-store'
import { testAgent, testProvider } from '../../config/test-catalogue'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { enterComposerField } from '../../shell/composer-fields'
import { registerContextSurface } from '../../shell/context-panel/context-surface-views'
import { enterMessageSearch, type MessageHit } from '../../shell/message-search'
import { enterSelectionOffer } from '../../shell/shortcuts/selection-offer'
import { useUIStore } from '../../shell/ui-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { Button } from '../../ui/button'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Keys of the window',
  sections: [{ title: 'Around a chat', render: Chats }],
}

/** What features enter and servers tell, so that keys and palette have something to work with. */
function enterStandIns(): void {
  // The stores and the search hits must name the same directory and session ids as the markup
  // below, or the keys would act on a chat that is not drawn here.
  const directory = '/home/ada/harbor-api'
  useDirectoryStore.setState({ currentDirectory: directory })
  useSessionUiStore.setState({ currentSessionId: 'ses_main', currentSessionDirectory: directory })
  const busy = { status: { type: 'busy' } as const, directory }
  useSessionStatusStore.setState({
    statusById: new Map([
      ['ses_main', busy],
      ['ses_pinned', busy],
    ]),
  })
  // The agent and model chosen here have to be among those listed just above them. The arrow
  // around `testAgent` keeps `map` from passing the index as a second argument.
  changeDirectoryConfig(useConfigStore.getState().activeDirectoryKey, {
    agents: ['build', 'plan', 'review'].map((name) => testAgent(name)),
    providers: [testProvider('acme', 'large:low,high', 'small', 'tiny')],
    currentAgentName: 'build',
    currentProviderId: 'acme',
    currentModelId: 'large',
  })
  useUIStore.setState({ favoriteModels: ['large', 'small', 'tiny'].map((modelID) => ({ providerID: 'acme', modelID })) })
  registerContextSurface('file', { load: async () => () => null })
  // These functions read the module variable at the moment they are called, so they see the
  // present state although they are entered once. `dismiss` returns `false` when nothing was
  // offered and `true` when it took an offer back.
  enterSelectionOffer({
    isOffered: () => isSelectionOffered,
    getGeneration: () => 1,
    dismiss: () => isSelectionOffered && setSelectionOffered(false),
    addToChat: () => setSelectionOffered(false),
  })
  enterMessageSearch({
    isSearchable: (query) => query.length > 1,
    // Bars enclose the match, so the pieces at odd positions are the matches: `the service |late|
    // and` gives `the service `, then `late` as the match, then ` and`.
    splitSnippet: (snippet) => snippet.split('|').map((text, index) => ({ text, match: index % 2 === 1 })),
    // There is no transcript on this page.
    reveal: () => {},
    // `before` is the start of the next page written as a string. With 40 hits and a limit of 15
    // the pages start at 0, 15 and 30; the last would end at 45, so `next` is undefined and the
    // search is over. The role is filtered before the cut, so positions count within the filtered
    // list.
    async search({ query, limit, role, before }) {
      const hits = messages(query).filter((hit) => !role || hit.role === role)
      const start = Number(before ?? 0)
      const end = start + limit
      return { status: 'ok', hits: hits.slice(start, end), next: end < hits.length ? String(end) : undefined }
    },
  })
}

function messages(query: string): MessageHit[] {
  const roles = ['user', 'assistant', 'reasoning'] as const
  // Roles take turns, so 14 of the 40 messages are the user's and 13 belong to each other role.
  // Even positions have no title, which covers that case too. Days past 31 roll over: index 31
  // asks for January 32 and gets February 1.
  return Array.from({ length: 40 }, (_, index) => ({
    id: `msg_${index}`,
    sessionId: 'ses_main',
    directory: '/home/ada/harbor-api',
    sessionTitle: index % 2 ? 'Retry failed uploads once' : null,
    role: roles[index % 3]!,
    createdAt: Date.UTC(2024, 0, index + 1),
    snippet: `Message ${index + 1}: the service |${query}| and the answer comes late, so whoever waits for it should try once more.`,
  }))
}

let isSelectionOffered = false

/**
 * The result is always `true`, so the callbacks above can return it to say that they did
 * something. The `[data-offer]` element must be mounted when this runs. Its text is changed past
 * React, which leaves it alone because the rendered text there is constant.
 */
function setSelectionOffered(isOffered: boolean): true {
  isSelectionOffered = isOffered
  document.querySelector('[data-offer]')!.textContent = isOffered ? 'Selected' : 'Nothing selected'
  return true
}

function Chats() {
  // Effects of children run first, so both composers have entered their fields before the stores
  // are filled.
  useEffect(enterStandIns, [])
  useGlobalShortcuts()
  useComposerShortcuts()
  // Joined into one string, the choice compares equal while its parts do, which a new array would
  // not. A missing variant is left out: `build, large` rather than a trailing comma.
  const choice = useConfigStore((state) => [state.currentAgentName, state.currentModelId, state.currentVariant].filter(Boolean).join(', '))
  // Holds a session id, not a boolean; without one the page prints "not asked".
  const isAsking = useSessionUiStore((state) => state.abortPromptSessionId)
  const isExpanded = useUIStore((state) => state.isExpandedInput)
  return (
    <div className="flex flex-col items-start gap-3">
      <CommandPalette />
      <HelpDialog />
      <p>
        Chosen: <output aria-label="Chosen">{choice}</output>. Stop: <output aria-label="Stop">{isAsking ?? 'not asked'}</output>. Field:{' '}
        <output aria-label="Field">{isExpanded ? 'large' : 'small'}</output>. <output data-offer>Nothing selected</output>.
      </p>
      <div className="flex gap-3">
        <section data-chat-column="main" className="flex w-64 flex-col gap-2 rounded-lg border p-3">
          <p>The main chat</p>
          <Composer aria-label="Message" />
          <Choice />
        </section>
        <section data-chat-column="pinned" data-chat-session-id="ses_pinned" className="flex w-64 flex-col gap-2 rounded-lg border p-3">
          <p>A chat beside it</p>
          <Composer aria-label="Pinned message" />
        </section>
      </div>
      <div className="flex items-center gap-3">
        <div data-terminal-owner="true">
          <textarea aria-label="Terminal" className="h-8 rounded-md border bg-transparent px-2" />
        </div>
        <Button variant="outline" onClick={() => setSelectionOffered(true)}>
          Select
        </Button>
      </div>
    </div>
  )
}

/** What a composer's controls would show. */
function Choice() {
  const ref = useRef<HTMLDivElement>(null)
  // `togglePicker` stands after the spread and so wins over a property of the same name. It
  // answers `false`, as there is no picker here to open.
  useShownChoice(ref, { ...useModelChoice('ses_main', null), togglePicker: () => false })
  return <div ref={ref} data-slot="model-controls" />
}

/** As much of a composer as the keys need. */
function Composer(props: ComponentProps<'div'>) {
  const ref = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = ref.current!
    // Focus alone does not settle where the caret stands, so the whole content is selected and
    // then collapsed to its end.
    const focusAtEnd = () => {
      element.focus()
      getSelection()?.selectAllChildren(element)
      getSelection()?.collapseToEnd()
    }
    enterComposerField(element, {
      isEditable: () => true,
      focus: focusAtEnd,
      focusAtEnd,
      // Inserts at the present selection of the document, not at `element` as such, so the field
      // must have the focus beforehand.
      type: (text) => document.execCommand('insertText', false, text),
    })
  }, [])
  return (
    <div data-chat-input="true">
      <div
        ref={ref}
        role="textbox"
        contentEditable
        suppressContentEditableWarning
        className="min-h-8 rounded-md border px-2 py-1"
        {...props}
      />
    </div>
  )
}
