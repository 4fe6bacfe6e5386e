/*
 * Lists a project's notes as cards under a field for new ones, and opens one of them in an editor.
 * The notes come in through the entry; creating, saving and deleting go out through the project's
 * context. Edits of an open note pass through kept text, which saves by way of the place built
 * here for that note. Kept text and pending deletions name a note by the same key. The section
 * remembers which note is open and its last known state, so that one deleted elsewhere can still
 * be read and saved as a new one.
 */
import { useEffect, useState } from 'react'
import { longestNote, type ProjectNote } from '../../contract/project-context'
import { useI18n } from '../../i18n/i18n-provider'
import { formatMessageTime } from '../../i18n/message-time'
import { summarizeMarkdown } from '../../lib/markdown-summary'
import { MarkdownContent } from '../../markdown/markdown-content'
import { openSessionTarget } from '../../sessions/open-session-target'
import { askForFocus } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { lateView } from '../../ui/late-view'
import { Placeholder } from '../../ui/placeholder'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { toast } from '../../ui/toast'
import { sendTypedTexts, type TextPlace, useKeptText } from '../context/kept-text'
import { projectContextOf } from '../context/project-context-store'
import { useSessionPins } from '../context/use-session-pins'
import { EntryCard, EntryDetail, EntryMenu, PinButton } from './entry-parts'
import { EntryField } from './entry-field'
import { handOnFocus } from './hand-on-focus'
import { KeptTextNotice } from './kept-text-notice'
import { matchesQuery, type SectionProps } from './section-props'
import { SplitList } from './split-list'
import { deleteWithUndo, useDeletedEntries } from './undoable-delete'
import { useTextFocus } from './use-text-focus'

const NoteEditor = lateView(() => import('../../files/editor/notes/note-editor').then((module) => module.NoteEditor))

/** In characters, of what a card shows below the title. */
const longestExcerpt = 600

/**
 * Holds the project as well as the note, as in note:p1:n7. Deleting and the filter of the list
 * must build it the same way, or a deleted note would stay in the list.
 */
const noteKey = (projectId: string, id: string) => `note:${projectId}:${id}`

/**
 * Describes one note to the kept-text code: its key, how its length is measured and how it is
 * saved. Each call builds a new object, but the key is the same for the same note.
 */
function placeOfNote(projectId: string, id: string): TextPlace {
  const context = projectContextOf(projectId)
  return {
    key: noteKey(projectId, id),
    // Counts as JavaScript does, in UTF-16 units, so many an emoji takes two or more of the
    // allowed length.
    measure: ({ length: count }) => ({ count, longest: longestNote }),
    // Answers with the body and version that came back from saving, not with the text that was
    // sent, so the caller goes on from what was stored. A failed save rejects through to the
    // caller.
    async save(text, former, isLeaving) {
      const saved = await context.saveNote(id, text, former, isLeaving)
      return { text: saved.body, version: saved.version }
    },
  }
}

/**
 * The body '# Plan\nfirst\nsecond' gives a title made from '# Plan' and the rest 'first', two
 * spaces, a line break and 'second'; two spaces at a line's end are a hard break in markdown. A
 * body that begins with an empty line gets its title from that line, not from the next one.
 */
function splitNote(body: string): { title: string; rest: string } {
  const [first = '', ...others] = body.split('\n')
  // Somebody who writes lines means lines, though markdown would join them.
  return { title: summarizeMarkdown(first), rest: others.join('  \n').trim() }
}

export function NotesSection({ project, directory, entry, query, isSplit, isVisible }: SectionProps) {
  const { t } = useI18n()
  const [openId, setOpenId] = useState<string | null>(null)
  const pins = useSessionPins(directory, project.id)
  const deleted = useDeletedEntries()
  const context = projectContextOf(project.id)
  // A note whose deletion can still be undone is missing here though the entry has it, so the list
  // is hidden from, not changed: undoing needs no new load.
  const notes = entry.notes.filter(({ id, body }) => !deleted.has(noteKey(project.id, id)) && matchesQuery(query, body))
  // Goes through all notes of the entry, not the filtered ones, so a search cannot keep a note's
  // text from being handed over. It runs again when the project or its notes change.
  useEffect(() => sendTypedTexts(entry.notes.map(({ id }) => placeOfNote(project.id, id))), [project.id, entry.notes])
  // A note that others delete while it is open stays until its reader has seen that.
  const [lastOpen, setLastOpen] = useState<ProjectNote | null>(null)
  const found = entry.notes.find(({ id }) => id === openId)
  // Setting state while rendering makes React render again at once, before the children. The
  // comparison ends that: the second time both are the same object.
  if (found && found !== lastOpen) setLastOpen(found)
  // If n1 is open and vanishes from the entry, the last known n1 stays on show. Once openId is
  // null or names another note, the old one no longer matches and is dropped.
  const open = found ?? (lastOpen?.id === openId ? lastOpen : null)

  // Reports the failure and throws it again, because the open note has to learn that its copy was
  // not created and must keep its words.
  const add = async (body: string) => {
    await context.createNote({ body }).catch((error: unknown) => {
      toast.failure(t('rightSidebar.contextNotesTodo.toast.createNoteFailed'), error)
      throw error
    })
  }
  const remove = (note: ProjectNote) => {
    // Closed first, since the open note is looked up in the unfiltered entry and would stay on
    // show after its card has gone. Another open note is left alone.
    if (openId === note.id) setOpenId(null)
    deleteWithUndo({
      key: noteKey(project.id, note.id),
      message: t('rightSidebar.contextNotesTodo.deleted.note'),
      run: (isLeaving) => context.deleteNote(note.id, isLeaving),
      onFailure: (error) => toast.failure(t('rightSidebar.contextNotesTodo.toast.deleteNoteFailed'), error),
    })
    handOnFocus(note.id)
  }
  // Serves both the card and the open note. The open note passes true, so its buttons show without
  // hovering, and gets them only while the entry still has it: one that is gone can be neither
  // pinned nor deleted.
  const controls = (note: ProjectNote, isAlwaysShown = false) => (
    <>
      <PinButton isPinned={pins.isPinned('note', note)} isAlwaysShown={isAlwaysShown} onToggle={() => void pins.toggle('note', note)} />
      <EntryMenu
        isAlwaysShown={isAlwaysShown}
        actions={[
          {
            id: 'delete',
            label: t('rightSidebar.contextNotesTodo.notes.actions.delete'),
            isDestructive: true,
            onSelect: () => remove(note),
          },
        ]}
      />
    </>
  )

  // Until the entry is loaded, the field gets null instead of an empty list, and the hint that
  // there are no notes waits too, so loading does not look like having none. The hint for a search
  // without results does not wait.
  const list = (
    <>
      <EntryField
        id={`${project.id}:note`}
        placeholder={t('rightSidebar.contextNotesTodo.notes.placeholder')}
        addLabel={t('rightSidebar.contextNotesTodo.notes.addAria')}
        longest={longestNote}
        entries={entry.isLoaded ? entry.notes.map(({ body }) => body) : null}
        isMultiline
        onAdd={add}
      />
      {notes.length === 0 && query && (
        <Placeholder className="grow">{t('rightSidebar.contextNotesTodo.search.noResults', { query })}</Placeholder>
      )}
      {notes.length === 0 && !query && entry.isLoaded && (
        <Placeholder icon="sticky-note" title={t('rightSidebar.contextNotesTodo.notes.empty')} className="grow">
          {t('rightSidebar.contextNotesTodo.notes.emptyHint')}
        </Placeholder>
      )}
      {notes.length > 0 && (
        <ul className="flex flex-col gap-2">
          {notes.map((note) => {
            // Only the first 600 characters of the rest are rendered as markdown, which keeps long
            // notes cheap in a list. The excerpt is inert, so links in it take neither focus nor
            // presses.
            const { title, rest } = splitNote(note.body)
            return (
              <EntryCard
                key={note.id}
                id={note.id}
                label={title || t('rightSidebar.contextNotesTodo.notes.actions.expand')}
                isSelected={isSplit && note.id === openId}
                canOpen={isStored(note)}
                onOpen={() => {
                  // Asked for before the editor is there, as the note opens only with the next
                  // line. With a finger nothing is asked, or the screen keyboard would cover a
                  // note that is perhaps only to be read.
                  if (!isFingerAtWork()) askForFocus('open-note')
                  setOpenId(note.id)
                }}
                title={<bdi className="truncate">{title}</bdi>}
                controls={controls(note)}
                footer={<NoteMeta note={note} isPinned={pins.isPinned('note', note)} />}
              >
                {rest && (
                  <div inert className="max-h-24 overflow-hidden mask-b-from-20 mask-b-to-24 text-muted-foreground">
                    <MarkdownContent content={rest.slice(0, longestExcerpt)} variant="tool" enableFileReferences={false} />
                  </div>
                )}
              </EntryCard>
            )
          })}
        </ul>
      )}
    </>
  )
  // The key gives each note its own editor and kept text; without it, the next note would go on
  // with the place of the former one. A missing note counts as gone only once the entry is loaded,
  // since before that it may just not have arrived.
  const detail = open && (
    <EntryDetail
      backLabel={t('rightSidebar.contextNotesTodo.notes.actions.back')}
      hasBack={!isSplit}
      meta={<NoteMeta note={open} isPinned={pins.isPinned('note', open)} />}
      controls={found && controls(open, true)}
      onClose={() => setOpenId(null)}
    >
      <OpenNote
        key={open.id}
        projectId={project.id}
        note={open}
        isGone={!found && entry.isLoaded}
        isVisible={isVisible}
        onSaveAsNew={add}
        onClose={() => setOpenId(null)}
      />
    </EntryDetail>
  )
  return (
    <SplitList
      list={list}
      detail={detail}
      openId={open ? openId : null}
      selectHint={t('rightSidebar.contextNotesTodo.notes.selectHint')}
      isSplit={isSplit}
    />
  )
}

/** A new note shows before the server has it, but opens only then: if it never arrives, what was added to it would be lost. */
const isStored = ({ version }: ProjectNote) => version !== ''

/**
 * A source without an origin is plain text; with one, it is a button that opens the message it
 * came from. A note never updated shows when it was created.
 */
function NoteMeta({ note, isPinned }: { note: ProjectNote; isPinned: boolean }) {
  const { source, origin, updatedAt, createdAt } = note
  const { t } = useI18n()
  const timeFormat = useUIStore((state) => state.timeFormatPreference)
  const sourceLabel =
    source &&
    t(source === 'agent' ? 'rightSidebar.contextNotesTodo.notes.source.agent' : 'rightSidebar.contextNotesTodo.notes.source.selection')
  return (
    <>
      {sourceLabel && !origin && <span>{sourceLabel} ·</span>}
      {sourceLabel && origin && (
        <>
          <button
            type="button"
            title={t('rightSidebar.contextNotesTodo.notes.source.open')}
            className="pointer-events-auto rounded-sm underline-offset-2 hover:text-foreground hover:underline"
            onClick={() => void openSessionTarget(origin.sessionId, origin.messageId)}
          >
            {sourceLabel}
          </button>
          ·
        </>
      )}
      <span>{formatMessageTime(updatedAt || createdAt, timeFormat)}</span>
      {isPinned && <span className="text-primary">· {t('rightSidebar.contextNotesTodo.pin.attached')}</span>}
      {!isStored(note) && <span className="mv-after-a-while">· {t('rightSidebar.contextNotesTodo.text.failed')}</span>}
    </>
  )
}

type OpenNoteProps = {
  projectId: string
  note: ProjectNote
  isGone: boolean
  isVisible: boolean
  /**
   * Has to reject when the note could not be created: that is the only sign by which the open note
   * knows to keep its words.
   */
  onSaveAsNew(body: string): Promise<void>
  onClose(): void
}

function OpenNote({ projectId, note, isGone, isVisible, onSaveAsNew, onClose }: OpenNoteProps) {
  const { t } = useI18n()
  // Built once and kept for as long as this component lives. It stays bound to the first project
  // and note, which holds because the parent gives each note a key of its own.
  const [place] = useState(() => placeOfNote(projectId, note.id))
  const { kept, ...state } = useKeptText(place, { text: note.body, version: note.version })
  useEffect(() => {
    // Goes both ways, as a later state of the entry may contain the note again. It also runs on
    // mounting, so noteBack is called for notes that were never gone.
    if (isGone) kept.noteGone()
    else kept.noteBack()
  }, [kept, isGone])
  const takeEditor = useTextFocus(isVisible)
  const saveAsNew = async (text: string) => {
    // Where that fails the words stay here, and the user knows.
    if (
      !(await onSaveAsNew(text).then(
        () => true,
        () => false,
      ))
    )
      return
    // The words are in the new note by now, so the old one's text is given up, and before closing:
    // taking the editor away must not leave words waiting for the note just replaced.
    kept.giveUp()
    onClose()
  }
  // Typing goes to the kept text at once, and leaving the editor flushes it. The editor takes ten
  // times the allowed length, so a text of twice that length stays whole while the place's measure
  // shows it as too long.
  return (
    <>
      <ScrollableOverlay outerClassName="min-h-0 grow [container-type:size]" disableHorizontal preventOverscroll>
        {/* A press below the text is one at its end. */}
        <div data-open-note className="[&_.cm-content]:min-h-[100cqh]! [&_.cm-content]:px-3! [&_.cm-content]:pt-3!">
          <NoteEditor
            value={state.text}
            ariaLabel={t('rightSidebar.contextNotesTodo.notes.editorLabel')}
            // What is pasted is not cut unseen: the user shortens it.
            maxLength={10 * longestNote}
            onChange={(text) => kept.type(text)}
            onBlur={() => void kept.flush()}
            onViewReady={takeEditor}
          />
        </div>
      </ScrollableOverlay>
      <KeptTextNotice kept={kept} {...state} onSaveAsNew={(text) => void saveAsNew(text)} />
    </>
  )
}
