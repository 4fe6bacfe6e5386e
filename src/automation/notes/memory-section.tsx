/*
 * Shows the memories of a project and the global ones as two lists, with an editor for the opened
 * entry. Entries come from the memory store through props; the section itself only holds which
 * list is shown and which entry is open. Typing goes into a kept text, which saves through
 * saveMemory, and the saved entry comes back by way of the store. Deleting hides an entry at once,
 * while the call to the server is left to deleteWithUndo. Title and body are edited in two fields
 * but kept as one text, so every path to or from the server joins or splits them.
 */
import { useEffect, useRef, useState } from 'react'
import { type MemoryEntry, type MemoryScope, memoryScopes } from '../../contract/agent-memory'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { isRecord } from '../../lib/is-record'
import { ServerCallError } from '../../runtime/call-server'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'
import { openSessionTarget } from '../../sessions/open-session-target'
import { useUIStore } from '../../shell/ui-store'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { Textarea } from '../../ui/textarea'
import { toast } from '../../ui/toast'
import { useKeptText } from '../context/kept-text'
import type { FormerText } from '../context/project-context-store'
import { type AgentMemory, allowMemory, createMemory, deleteMemory, type MemoryPlace, saveMemory } from '../memory/agent-memory-store'
import { fillMemory, joinMemory, measureMemory, splitMemory } from '../memory/memory-text'
import { TidyButton } from '../memory/tidy-button'
import { type Novelty, noveltyOf, viewKey } from '../memory/unseen-memory'
import { EntryCard, EntryDetail, EntryMenu } from './entry-parts'
import { handOnFocus } from './hand-on-focus'
import { KeptTextNotice } from './kept-text-notice'
import { matchesQuery, type SectionProps } from './section-props'
import { SplitList } from './split-list'
import { deleteWithUndo, useDeletedEntries } from './undoable-delete'

const typeKeys: Record<MemoryEntry['type'], TranslationKey> = {
  preference: 'rightSidebar.contextNotesTodo.memory.type.preference',
  reference: 'rightSidebar.contextNotesTodo.memory.type.reference',
  fact: 'rightSidebar.contextNotesTodo.memory.type.fact',
}

const scopeKeys: Record<MemoryScope, TranslationKey> = {
  project: 'rightSidebar.contextNotesTodo.memory.scope.project',
  global: 'rightSidebar.contextNotesTodo.memory.scope.global',
}

/**
 * Names an entry both among the deleted ones and as the place of its kept text. Entry 7 is
 * "memory:global:7" or, in project p1, "memory:project:p1:7".
 */
const memoryKey = ({ scope, projectId, id }: MemoryPlace) => `memory:${viewKey(scope, projectId)}:${id}`

/** What the agent keeps in mind from one session to the next: of this project, and of all. */
export function MemorySection({ project, query, isSplit, memory }: Omit<SectionProps, 'entry' | 'directory'> & { memory: AgentMemory }) {
  const { t } = useI18n()
  const deleted = useDeletedEntries()
  // Holds scope and id instead of the entry, so that the detail follows each newer version in the
  // store.
  const [openPlace, setOpenPlace] = useState<{ scope: MemoryScope; id: string } | null>(null)
  const placeOf = (scope: MemoryScope, { id }: { id: string }): MemoryPlace => ({ scope, projectId: project.id, id })
  // Leaves out what is being deleted, though the store still has it, and what the search doesn't
  // match.
  const shownOf = (scope: MemoryScope) =>
    memory[scope].filter((entry) => {
      return !deleted.has(memoryKey(placeOf(scope, entry))) && matchesQuery(query, entry.title, entry.body)
    })
  const [scope, chooseScope] = useShownScope(memory, query, shownOf)
  const entries = shownOf(scope)
  // An entry that an agent removes while it is open stays until its reader has seen that.
  const [lastOpen, setLastOpen] = useState<MemoryEntry | null>(null)
  // Looked up in the whole list and not in the shown one, so a search that hides the card doesn't
  // close the entry.
  const found = openPlace ? memory[openPlace.scope].find(({ id }) => id === openPlace.id) : undefined
  if (found && found !== lastOpen) setLastOpen(found)
  // The remembered entry steps in only if it has the id that is open; otherwise a former entry
  // would appear under the new place.
  const open = found ?? (openPlace && lastOpen?.id === openPlace.id ? lastOpen : undefined)
  const openId = open ? open.id : null
  const close = () => setOpenPlace(null)
  // For a choice by the user, which closes the open entry. When useShownScope changes the list by
  // itself, the entry stays open, which is why the detail goes by openPlace.scope.
  const setScope = (next: MemoryScope) => {
    chooseScope(next)
    close()
  }
  const viewedAt = useViewedAt(scope, project.id)
  // Only the failure of the shown list counts; the flag is undefined when there was none.
  const hasFailed = memory[`${scope}Failed`] === true

  const remove = (entry: MemoryEntry) => {
    const place = placeOf(scope, entry)
    if (openId === entry.id) close()
    deleteWithUndo({
      key: memoryKey(place),
      message: t('rightSidebar.contextNotesTodo.deleted.memory'),
      // When the page is being left, the request is sent with keepalive.
      run: (isLeaving) => deleteMemory(place, isLeaving),
      onFailure: (error) => toast.failure(t('rightSidebar.contextNotesTodo.memory.toast.deleteFailed'), error),
    })
    // Comes last but before the next render: the card must still be in the document for its
    // neighbours to be found.
    handOnFocus(entry.id)
  }
  const menu = (entry: MemoryEntry, isAlwaysShown = false) => (
    <EntryMenu
      isAlwaysShown={isAlwaysShown}
      actions={[
        {
          id: 'delete',
          label: t('rightSidebar.contextNotesTodo.memory.actions.delete'),
          isDestructive: true,
          onSelect: () => remove(entry),
        },
      ]}
    />
  )

  // The numbers on the chips count the whole lists, whatever the search leaves. Tidying is offered
  // only once both lists have been read. With no entries to show, a failed read is told apart from
  // a search without matches and from a list that is really empty; before the first answer none of
  // these appears.
  const list = (
    <>
      <div className="flex flex-wrap items-center gap-1">
        <div role="group" aria-label={t('rightSidebar.contextNotesTodo.memory.scope.label')} className="flex grow flex-wrap gap-1">
          {memoryScopes.toReversed().map((each) => (
            <Button
              key={each}
              variant="chip"
              size="xs"
              className="pointer-coarse:h-9"
              aria-pressed={each === scope}
              onClick={() => setScope(each)}
            >
              {t(scopeKeys[each])} {memory[each].length}
            </Button>
          ))}
        </div>
        {memory.isLoaded && !memory.globalFailed && !memory.projectFailed && <TidyButton project={project} memory={memory} />}
      </div>
      {hasFailed && entries.length === 0 && (
        <Placeholder isFailure className="grow">
          {t('rightSidebar.contextNotesTodo.memory.empty.unavailable')}
        </Placeholder>
      )}
      {!hasFailed &&
        memory.isLoaded &&
        entries.length === 0 &&
        (query ? (
          <Placeholder className="grow">{t('rightSidebar.contextNotesTodo.memory.empty.noMatches')}</Placeholder>
        ) : (
          <Placeholder icon="brain" title={t('rightSidebar.contextNotesTodo.memory.empty.nothing')} className="grow">
            {t('rightSidebar.contextNotesTodo.memory.empty.hint')}
          </Placeholder>
        ))}
      {entries.length > 0 && (
        <ul className="flex flex-col gap-2">
          {entries.map((entry) => (
            <EntryCard
              key={entry.id}
              id={entry.id}
              label={entry.title}
              isSelected={isSplit && entry.id === openId}
              onOpen={() => setOpenPlace({ scope, id: entry.id })}
              title={
                <>
                  <NoveltyBadge novelty={noveltyOf(entry, viewedAt)} />
                  <bdi className="truncate">{entry.title}</bdi>
                </>
              }
              controls={menu(entry)}
              footer={<MemoryMeta entry={entry} />}
            >
              <p className="line-clamp-2 wrap-anywhere text-muted-foreground">
                <bdi>{entry.body}</bdi>
              </p>
            </EntryCard>
          ))}
        </ul>
      )}
    </>
  )
  // The menu is there only while the entry still exists. A missing entry counts as gone only once
  // the memory is loaded, as the lists are also empty before that. The key gives each entry an
  // editor of its own, which MemoryEditor relies on.
  const detail = open && openPlace && (
    <EntryDetail
      backLabel={t('rightSidebar.contextNotesTodo.memory.actions.back')}
      hasBack={!isSplit}
      meta={
        <>
          <NoveltyBadge novelty={noveltyOf(open, viewedAt)} />
          <MemoryMeta entry={open} />
          <span>· {t(scopeKeys[openPlace.scope])}</span>
        </>
      }
      controls={found && menu(open, true)}
      onClose={close}
    >
      <MemoryEditor key={open.id} place={placeOf(openPlace.scope, open)} entry={open} isGone={!found && memory.isLoaded} onClose={close} />
    </EntryDetail>
  )
  return (
    <SplitList
      list={list}
      detail={detail}
      openId={openId}
      selectHint={t('rightSidebar.contextNotesTodo.memory.selectHint')}
      isSplit={isSplit}
    />
  )
}

/** Nobody has to look for what only the other list has. Once the user has chosen, only a search goes there. */
function useShownScope({ isLoaded, ...memory }: AgentMemory, query: string, shownOf: (scope: MemoryScope) => readonly MemoryEntry[]) {
  const [scope, setScope] = useState<MemoryScope>('project')
  // Set by a press on a chip and never taken back while the section is mounted.
  const [isChosen, setChosen] = useState(false)
  const [lastQuery, setLastQuery] = useState('')
  const other = scope === 'project' ? 'global' : 'project'
  // Looks at the matches only when the query changes, so the user can still go to the list without
  // any during the same search. Without a new query, the sizes of the full lists decide: none in
  // the project and three global ones lead to the global list, until the user has chosen. Clearing
  // the search doesn't by itself lead back.
  if (query !== lastQuery) {
    setLastQuery(query)
    if (query && shownOf(scope).length === 0 && shownOf(other).length > 0) setScope(other)
  } else if (isLoaded && !isChosen && memory[scope].length === 0 && memory[other].length > 0) setScope(other)
  const choose = (next: MemoryScope) => {
    setScope(next)
    setChosen(true)
  }
  return [scope, choose] as const
}

/** When the list was last left. Leaving it now is noted for the next time. */
function useViewedAt(scope: MemoryScope, projectId: string): number {
  const key = viewKey(scope, projectId)
  // Read once for each list and then held, so that the badges stay while the user is looking, even
  // if the stored time moves on.
  const [seen, setSeen] = useState(() => ({ key, at: readViewedAt(key) }))
  // Another list has its own time. Set while rendering, so that no badge is drawn against the time
  // of the former one.
  if (seen.key !== key) setSeen({ key, at: readViewedAt(key) })
  const shownSince = useRef(0)
  // The cleanup runs when the section goes or the key changes, and still has the key of the list
  // that is being left.
  useEffect(() => {
    shownSince.current = Date.now()
    return () => {
      // React takes a view away once and brings it back as it begins.
      if (Date.now() - shownSince.current > 100) useUIStore.getState().setAgentMemoryViewedAt(key, Date.now())
    }
  }, [key])
  return seen.at
}

/**
 * A list that was never left has 0, which makes all entries with a later creation time new.
 */
const readViewedAt = (key: string) => useUIStore.getState().agentMemoryViewedAt[key] ?? 0

function NoveltyBadge({ novelty }: { novelty: Novelty }) {
  const { t } = useI18n()
  if (!novelty) return null
  const isNew = novelty === 'new'
  return (
    <StatusBadge tone={isNew ? 'success' : 'warning'}>
      {t(isNew ? 'rightSidebar.contextNotesTodo.memory.badge.new' : 'rightSidebar.contextNotesTodo.memory.badge.changed')}
    </StatusBadge>
  )
}

/**
 * With a known session the time is a button that opens it. It takes the pointer back for itself,
 * since the content of a card lets presses through to the button beneath.
 */
function MemoryMeta({ entry: { type, updatedAt, createdAt, sessionId, flagged } }: { entry: MemoryEntry }) {
  const { t } = useI18n()
  // An updatedAt of 0 falls back to the time of creation.
  const time = formatRelativeTimeShort(updatedAt || createdAt)
  return (
    <>
      {flagged && (
        <StatusBadge tone="warning" title={t('rightSidebar.contextNotesTodo.memory.flaggedHint')}>
          {t('rightSidebar.contextNotesTodo.memory.flagged')}
        </StatusBadge>
      )}
      <span>{t(typeKeys[type])} ·</span>
      {sessionId ? (
        <button
          type="button"
          title={t('rightSidebar.contextNotesTodo.notes.source.open')}
          className="pointer-events-auto rounded-sm underline-offset-2 hover:text-foreground hover:underline"
          onClick={() => void openSessionTarget(sessionId)}
        >
          {time}
        </button>
      ) : (
        <span>{time}</span>
      )}
    </>
  )
}

type MemoryEditorProps = { place: MemoryPlace; entry: MemoryEntry; /** It was removed elsewhere. */ isGone: boolean; onClose(): void }

/**
 * Edits one entry for as long as it is mounted. The fields write to `kept`, which calls save on
 * the place below; its state comes back through useKeptText and decides which notice stands under
 * the fields. It must be mounted anew for another entry, because the place is made only once.
 */
function MemoryEditor({ place, entry, isGone, onClose }: MemoryEditorProps) {
  const { t } = useI18n()
  // The save function is made at the first render and would see that entry for ever. Through the
  // ref it fills empty parts from the latest one.
  const former = useRef(entry)
  useEffect(() => {
    former.current = entry
  }, [entry])
  // Kept in state so that useKeptText gets the same object at each render.
  const [textPlace] = useState(() => ({
    key: memoryKey(place),
    measure: measureMemory,
    async save(text: string, sentOver: FormerText, isLeaving: boolean) {
      try {
        // What is sent never has a cleared title or body: the former one goes in its place, even
        // if the field has not been left yet.
        const saved = await saveMemory(place, { ...fillMemory(text, former.current), ...sentOver }, isLeaving)
        // Takes text and version from the answer and not from what was sent, so the next save
        // starts from what the server has.
        return { text: joinMemory(saved), version: saved.version }
      } catch (error) {
        throw withChangedText(error)
      }
    },
  }))
  const { kept, ...state } = useKeptText(textPlace, { text: joinMemory(entry), version: entry.version })
  // An entry can also return, for instance with a later load, and then the text is told so.
  useEffect(() => {
    if (isGone) kept.noteGone()
    else kept.noteBack()
  }, [kept, isGone])
  const saveAsNew = async (text: string) => {
    try {
      // Only scope and project of the place matter here; the new entry gets its own id and takes
      // over the type.
      await createMemory(place, { ...fillMemory(text, entry), type: entry.type })
      // Given up only after the new entry exists. If creating it fails, the text stays in the
      // editor and can be tried again.
      kept.giveUp()
      onClose()
    } catch (error) {
      toast.failure(t('rightSidebar.contextNotesTodo.memory.toast.saveFailed'), error)
    }
  }
  // Both fields are cut from the one text, and a change in either joins it with the other as it
  // stands. A line break in a title becomes a space when joined, or the rest of it would slip into
  // the body.
  const { title, body } = splitMemory(state.text)
  // On leaving a field, a cleared part gets its former words back before saving: "\nNew body" with
  // the former title "Port" becomes "Port\nNew body". The text is read from the store, as the one
  // from the last render may be behind.
  const settle = () => {
    kept.type(fillMemoryText(kept.store.getState().text, former.current))
    void kept.flush()
  }
  // Sends title, body and version of the stored entry, not what is being typed, so permission is
  // given for the text the server already has.
  const allow = () =>
    allowMemory(place, entry).catch((error: unknown) => toast.failure(t('rightSidebar.contextNotesTodo.memory.toast.allowFailed'), error))
  return (
    <>
      {entry.flagged && (
        <PanelNotice
          tone="warning"
          actions={
            <Button variant="outline" size="xs" onClick={() => void allow()}>
              {t('rightSidebar.contextNotesTodo.memory.actions.allow')}
            </Button>
          }
        >
          {t('rightSidebar.contextNotesTodo.memory.flaggedHint')}
        </PanelNotice>
      )}
      <div className="flex min-h-0 grow flex-col gap-2 p-3">
        <Input
          aria-label={t('rightSidebar.contextNotesTodo.memory.actions.editTitle')}
          value={title}
          onChange={({ target }) => kept.type(joinMemory({ title: target.value, body }))}
          onBlur={settle}
        />
        <Textarea
          aria-label={t('rightSidebar.contextNotesTodo.memory.actions.editBody')}
          rows={8}
          value={body}
          onChange={({ target }) => kept.type(joinMemory({ title, body: target.value }))}
          onBlur={settle}
        />
      </div>
      <KeptTextNotice kept={kept} {...state} onSaveAsNew={(text) => void saveAsNew(text)} />
    </>
  )
}

const fillMemoryText = (text: string, former: MemoryEntry) => joinMemory(fillMemory(text, former))

/** The server answers the whole entry, and not its text, when that has changed meanwhile. */
function withChangedText(error: unknown): unknown {
  // Other errors pass through as they are, such as a lost connection or an answer without an
  // entry.
  if (!(error instanceof ServerCallError) || !isRecord(error.answer) || !isRecord(error.answer.entry)) return error
  // Gives the answer the same shape that save returns: title "Port", body "8080" and version 4
  // become the text "Port\n8080" with version 4. Message, status and code stay, so the error can
  // still be told by them.
  const { title, body, version } = error.answer.entry as MemoryEntry
  return new ServerCallError(error.message, error.status, error.code, { ...error.answer, text: joinMemory({ title, body }), version })
}
