/*
 * Draws the to-dos of a project with adding, sorting, ticking off, deleting and handing over to a
 * chat or an agent. `useSteadyOrder` stands between the stored order and the drawn one: a tick
 * freezes the rows where they are, and a drag releases them. Sorting therefore has to work on the
 * drawn order, not on the stored one. Changes go to the project's context, which gets functions
 * instead of finished lists where the whole list is rearranged. Starting an agent goes through
 * `request`, which feeds the dialog, and the work begins when the dialog calls its `start`.
 */
import { useState } from 'react'
import { renderMagicPrompt } from '../../config/magic-prompts'
import { longestTodo, type ProjectTodo } from '../../contract/project-context'
import { useI18n } from '../../i18n/i18n-provider'
import { fenceCode } from '../../lib/markdown-text'
import { findMainChat } from '../../sessions/drafts/content-place'
import { handToChat } from '../../sessions/drafts/hand-to-chat'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { moveItem } from '../../shell/move-item'
import { showChat } from '../../shell/show-chat'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { findFirstHalf } from '../../ui/double-click'
import { IconButton } from '../../ui/icon-button'
import { Placeholder } from '../../ui/placeholder'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { SortableList, SortHandle } from '../../ui/sorting/sortable-list'
import { toast } from '../../ui/toast'
import { projectContextOf } from '../context/project-context-store'
import { placeOfWork, startAgentWork } from '../work/start-agent-work'
import { StartDialog, type StartRequest } from '../work/start-dialog'
import { useCanMakeWorktree } from '../work/use-can-make-worktree'
import { EntryField } from './entry-field'
import { EntryMenu, shownWithEntry } from './entry-parts'
import { handOnFocus } from './hand-on-focus'
import { matchesQuery, type SectionProps } from './section-props'
import { useSteadyOrder } from './use-steady-order'

export function TodosSection({ project, directory, entry, query }: SectionProps) {
  const { t } = useI18n()
  // Where agents are to work, derived from both project and directory. It goes to the dialog, to
  // `startAgentWork` and to the rows, while the to-dos themselves belong to `project.id`.
  const place = placeOfWork(project, directory)
  const context = projectContextOf(project.id)
  // Null as long as no start is being asked for; closing the dialog sets it back.
  const [request, setRequest] = useState<StartRequest | null>(null)
  const { areaRef, onPointerLeave, inOrder, hold, letGo } = useSteadyOrder()
  // Order first, then filter: `inOrder` sorts by the held ids, and the query merely leaves rows
  // out without changing their sequence.
  const todos = inOrder(entry.todos).filter(({ text }) => matchesQuery(query, text))
  const tellFailure = (error: unknown) => void toast.failure(t('rightSidebar.contextNotesTodo.toast.saveTodosFailed'), error)

  // Starts nothing yet. It stores a request whose `start` keeps this to-do's text, so the dialog
  // needs to know nothing about to-dos.
  const start = (text: string, isInWorktree: boolean) => {
    setRequest({
      isInWorktree,
      directory: place.path,
      subject: text,
      // Called with what the user chose in the dialog. Failures of both rendering and starting are
      // caught here and shown as a toast, so the promise given to the dialog doesn't reject
      // because of them.
      async start(choice) {
        try {
          // Both texts are made from the same to-do and don't depend on each other, so they are
          // rendered together. If one fails, no agent is started.
          const [prompt, instructions] = await Promise.all([
            renderMagicPrompt('plan.todo.visible', { todo_text: text }),
            renderMagicPrompt('plan.todo.instructions', { todo_text: text }),
          ])
          await startAgentWork({
            project: place,
            choice,
            isInWorktree,
            prompt,
            instructions,
            notice: t('rightSidebar.contextNotesTodo.toast.sentToNewSession'),
          })
        } catch (error) {
          toast.failure(t('rightSidebar.contextNotesTodo.toast.sendTodoFailed'), error)
        }
      },
    })
  }

  return (
    <ScrollableOverlay outerClassName="min-h-0 grow" disableHorizontal preventOverscroll>
      <div ref={areaRef} className="flex min-h-full flex-col gap-2 p-3" onPointerLeave={onPointerLeave}>
        <EntryField
          id={`${project.id}:todo`}
          placeholder={t('rightSidebar.contextNotesTodo.todo.inputPlaceholder')}
          addLabel={t('rightSidebar.contextNotesTodo.todo.addAria')}
          longest={longestTodo}
          entries={entry.isLoaded ? entry.todos.map(({ text }) => text) : null}
          onAdd={(text) =>
            context.createTodo(text).catch((error: unknown) => {
              // Told here and thrown on, so that the entry field also learns that the to-do wasn't
              // added.
              tellFailure(error)
              throw error
            })
          }
        />
        {todos.length === 0 && query && (
          <Placeholder className="grow">{t('rightSidebar.contextNotesTodo.search.noResults', { query })}</Placeholder>
        )}
        {todos.length === 0 && !query && entry.isLoaded && (
          <Placeholder icon="list-check-2" title={t('rightSidebar.contextNotesTodo.todo.empty')} className="grow">
            {t('rightSidebar.contextNotesTodo.todo.emptyHint')}
          </Placeholder>
        )}
        {todos.length > 0 && (
          <SortableList
            role="list"
            aria-label={t('rightSidebar.contextNotesTodo.todo.title')}
            className="flex flex-col"
            ids={todos.map(({ id }) => id)}
            labelOf={(id) => todos.find((todo) => todo.id === id)?.text ?? ''}
            onSort={(id, overId) => {
              // A function, so that the move is worked out on the list the context hands in and
              // not on the one from the last drawing.
              const arrange = (held: readonly ProjectTodo[]) => {
                // Brings that list into the order the user sees. Say `a` was ticked and the stored
                // order is now `b, c, a` while the rows still stand as `a, b, c`: dragging `c`
                // onto `a` must move from 2 to 0, whereas the stored positions would be 1 and 2.
                const drawn = inOrder(held)
                // Looks in the full list, not the filtered one, so a drag during a search still
                // finds the true positions and the hidden to-dos are kept.
                const place = (wanted: string) => drawn.findIndex((todo) => todo.id === wanted)
                return moveItem(drawn, place(id), place(overId))
              }
              void context.arrangeTodos(arrange).catch(tellFailure)
              // From now on the stored order is drawn again. `arrange` is unaffected even if it
              // runs later, because its `inOrder` still has the held ids of the drawing it was
              // made in.
              letGo()
            }}
          >
            {todos.map((todo) => (
              <TodoRow
                key={todo.id}
                todo={todo}
                project={place}
                onComplete={(completed) => {
                  // Freezes the order as drawn before the tick can change it. On a second tick
                  // while it is held, `hold` passes the items through `inOrder` first, so the same
                  // order is kept and not replaced by the stored one.
                  hold(entry.todos)
                  void context.completeTodo(todo.id, completed).catch(tellFailure)
                }}
                onDelete={() => {
                  // Unlike plans, a to-do is deleted at once, without time to undo.
                  void context.deleteTodo(todo.id).catch(tellFailure)
                  handOnFocus(todo.id)
                }}
                onStart={(isInWorktree) => start(todo.text, isInWorktree)}
              />
            ))}
          </SortableList>
        )}
        {entry.todos.some(({ completed }) => completed) && (
          <Button
            variant="ghost"
            size="xs"
            className="self-start pointer-coarse:h-9"
            onClick={() => void context.arrangeTodos((held) => held.filter(({ completed }) => !completed)).catch(tellFailure)}
          >
            {t('rightSidebar.contextNotesTodo.todo.clearCompleted')}
          </Button>
        )}
      </div>
      <StartDialog request={request} onClose={() => setRequest(null)} />
    </ScrollableOverlay>
  )
}

type TodoRowProps = {
  todo: ProjectTodo
  /**
   * Receives the place of work, not the section's own project; the row uses it to find out whether
   * a worktree can be offered.
   */
  project: SectionProps['project']
  /**
   * Gets the new state, so the same callback serves ticking and unticking.
   */
  onComplete(completed: boolean): void
  onDelete(): void
  /**
   * True asks for a session in a new worktree, false for a plain new session.
   */
  onStart(isInWorktree: boolean): void
}

/**
 * One row. It keeps nothing but whether its text is unfolded; all changes to the to-do go up
 * through the callbacks. Writing into the current chat is the exception, as it leaves the to-do as
 * it is and needs nothing from the section.
 */
function TodoRow({ todo: { id, text, completed }, project, onComplete, onDelete, onStart }: TodoRowProps) {
  const { t } = useI18n()
  // Folded, the text is cut to one line; unfolded, it wraps. The state is lost when the row is
  // unmounted, for example by a search that doesn't match it.
  const [isWhole, setWhole] = useState(false)
  const canMakeWorktree = useCanMakeWorktree(project)
  const writeIntoChat = () => {
    // Read at the moment of the click, without subscribing, so that the rows aren't redrawn
    // whenever the session changes.
    const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
    // An open draft counts as a chat even though it has no session id yet. With neither of them
    // there is nowhere to put the text, and the view stays as it is.
    if (!currentSessionId && !newSessionDraft.open) return void toast.error(t('rightSidebar.contextNotesTodo.toast.noActiveSession'))
    // The user writes around it what is to become of it.
    handToChat(findMainChat(), { text: `${fenceCode(text, 'md')}\n` })
    // Shown after the text has been handed over, and only past the check above, so a refused
    // attempt doesn't take the user away from the list.
    showChat()
    toast.success(t('rightSidebar.contextNotesTodo.toast.sentToCurrentSession'))
  }
  return (
    <div role="listitem" data-sortable={id} className="group/entry flex items-start gap-1 rounded-md py-0.5 hover:bg-hover">
      <SortHandle label={t('rightSidebar.contextNotesTodo.todo.actions.reorder', { text })} className={`mt-0.5 ${shownWithEntry}`} />
      <span
        className="mt-1.5 flex h-4 items-center pointer-coarse:mt-4"
        // A double click ticks it off once.
        onClickCapture={(event) => findFirstHalf(event) && event.stopPropagation()}
      >
        <Checkbox
          checked={completed}
          ariaLabel={t('rightSidebar.contextNotesTodo.todo.actions.markComplete', { text })}
          onChange={onComplete}
        />
      </span>
      <button
        type="button"
        data-knowledge-entry-id={id}
        aria-expanded={isWhole}
        aria-label={t(
          isWhole ? 'rightSidebar.contextNotesTodo.todo.actions.collapse' : 'rightSidebar.contextNotesTodo.todo.actions.expand',
          { text },
        )}
        className={`min-w-0 grow rounded-sm px-1 py-1 text-start pointer-coarse:py-3.5 ${completed ? 'text-muted-foreground line-through' : ''}`}
        onClick={() => setWhole(!isWhole)}
      >
        <bdi className={`block w-fit max-w-full ${isWhole ? 'wrap-anywhere' : 'truncate'}`}>{text}</bdi>
      </button>
      <span className="flex shrink-0 py-0.5">
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton
              icon="send-plane"
              label={t('rightSidebar.contextNotesTodo.todo.actions.send', { text })}
              hasTooltip={false}
              iconClassName="size-3.5"
              className={`size-6 pointer-coarse:size-touch ${shownWithEntry}`}
            />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuItem onSelect={writeIntoChat}>{t('rightSidebar.contextNotesTodo.todo.sendMenu.currentSession')}</DropdownMenuItem>
            <DropdownMenuItem onSelect={() => onStart(false)}>
              {t('rightSidebar.contextNotesTodo.todo.sendMenu.newSession')}
            </DropdownMenuItem>
            {canMakeWorktree && (
              <DropdownMenuItem onSelect={() => onStart(true)}>
                {t('rightSidebar.contextNotesTodo.todo.sendMenu.newWorktreeSession')}
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
        <EntryMenu
          actions={[{ id: 'delete', label: t('rightSidebar.contextNotesTodo.todo.menu.delete'), isDestructive: true, onSelect: onDelete }]}
        />
      </span>
    </div>
  )
}
