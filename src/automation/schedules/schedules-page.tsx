/*
 * Shows the scheduled tasks of one project at a time and lets the user switch, run, edit and
 * delete them. The page picks the project and mounts a list for it, which holds the tasks and
 * loads them again on events, on a new connection and when the window gets the focus. Each card
 * sends its own requests and hands the promise of the new list up to `take`, where answers are
 * numbered so that a slow old one cannot replace a newer one. A failed action ends in a toast and
 * a reload, so that the cards show what the server holds.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { getModelDisplayName } from '../../config/models/model-labels'
import type { ScheduledTask } from '../../contract/scheduled-tasks'
import { useI18n } from '../../i18n/i18n-provider'
import { writeServerTextNow } from '../../i18n/write-server-text'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import { useChatsRoot } from '../../sessions/chat-scope'
import { explainFailure } from '../../sessions/describe-failure'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import { openSessionTarget } from '../../sessions/open-session-target'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { openInSight, showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { FullPage } from '../../ui/full-page'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { FailureLine, LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { describeSchedule, formatDistance, formatRun, lookOfTask } from './describe-task'
import { TaskEditor } from './task-editor'
import { useSessionTitle } from './use-session-title'
import { deleteScheduledTask, listScheduledTasks, readBusy, readLoopText, runScheduledTask, switchTask } from './tasks-api'

const leave = () => useUIStore.getState().setScheduledTasksDialogOpen(false)

/** The prompts that the server sends by itself, in the place of the chat. */
export function SchedulesPage() {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const activeId = useProjectsStore((state) => state.activeProjectId)
  const chatsRoot = useChatsRoot()
  const [chosenId, setChosenId] = useState<string | null>(null)
  // The chats come last, as a project of their own, and are left out as long as their root is not
  // known.
  const places = [
    ...projects.map((project) => ({ id: project.id, path: project.path, name: projectName(project) })),
    ...(chatsRoot ? [{ id: chatsProjectId, path: chatsRoot, name: t('sessions.scheduledTasks.dialog.project.chats') }] : []),
  ]
  // Once shown, a project stays until another one is chosen, whatever happens to the list.
  const shown = places.find(({ id }) => id === chosenId) ?? places.find(({ id }) => id === activeId) ?? places[0]
  // Setting state during rendering ends after one more pass, as `chosenId` then equals `shown.id`.
  // With nothing chosen and "b" active, "b" is shown and becomes the choice, so it stays when "c"
  // becomes active later. If "b" leaves the list, the active project takes its place, or else the
  // first one.
  if (shown && chosenId !== shown.id) setChosenId(shown.id)
  const picker = shown && places.length > 1 && (
    <Select value={shown.id} onValueChange={setChosenId}>
      <SelectTrigger aria-label={t('sessions.scheduledTasks.dialog.project.label')} className="max-w-56">
        <SelectValue>{shown.name}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {places.map(({ id, name }) => (
          <SelectItem key={id} value={id}>
            {name}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
  // The key of the list holds the runtime and the project. When either changes, the list is
  // mounted anew, so tasks, failure and an open editor of one server or project never appear under
  // another. Without any place the page stays empty.
  return (
    <FullPage
      title={t('sessions.scheduledTasks.dialog.title')}
      backLabel={t('sessions.scheduledTasks.dialog.leave')}
      actions={picker}
      isFocused
      onLeave={leave}
    >
      {shown && <TaskList key={`${getRuntimeKey()}:${shown.id}`} project={shown} />}
    </FullPage>
  )
}

/**
 * Tasks that are on come first, then the name decides, then the next run. A task without a next
 * run counts as Infinity and so comes after a namesake that has one. If both have none, the
 * difference is NaN, which sorting treats as equal, and they keep their order. The list passed in
 * is left as it is.
 */
function sortTasks(tasks: readonly ScheduledTask[]): ScheduledTask[] {
  return tasks.toSorted(
    (one, other) =>
      Number(other.enabled) - Number(one.enabled) ||
      one.name.localeCompare(other.name) ||
      (one.state.nextRunAt ?? Infinity) - (other.state.nextRunAt ?? Infinity),
  )
}

/**
 * Holds the tasks of one project. `tasks` is null until a first answer has come. The failure is
 * kept apart from it, so a reload that fails leaves the last list on the screen.
 */
function useTasks(projectId: string) {
  const [tasks, setTasks] = useState<readonly ScheduledTask[] | null>(null)
  const [failure, setFailure] = useState<unknown>(null)
  // Counts the calls of `take`. It is a ref because a running call has to compare itself with the
  // present number, not with that of the render it began in.
  const newest = useRef(0)
  /** Of several answers on their way only that to the last call counts: an older one would put back what was changed since. */
  const take = useCallback(async (answer: Promise<readonly ScheduledTask[]>) => {
    // Noted before the wait: if the app has gone over to another server by the time the answer
    // comes, the answer is dropped.
    const runtime = captureRuntime()
    // If a reload gets 1 and a switch after it gets 2, the answer to 1 is dropped, even when it
    // comes last. A call that fails does not give its number back, so older answers stay dropped
    // and the caller has to load again.
    const number = (newest.current += 1)
    const found = await answer
    if (!runtime.isCurrent() || number !== newest.current) return
    setTasks(found)
    setFailure(null)
  }, [])
  const load = useCallback(async () => {
    const taken = take(listScheduledTasks(projectId))
    // `take` runs up to its first wait before it returns, so the counter already holds the number
    // of this very call. Read after the wait, it could be that of a later one.
    const number = newest.current
    // The failure of an overtaken load is swallowed, since a newer call decides what is shown. As
    // the error ends here, callers can wait for `load` without catching anything.
    await taken.catch((error: unknown) => number === newest.current && setFailure(error))
  }, [projectId, take])
  useEffect(() => {
    // The first load. The subscriptions below only tell that something has changed, and each time
    // the whole list is fetched again.
    void load()
    const stops = [
      subscribeAppEvents((event) => {
        const isOfTasks = event.type === 'scheduled-task-ran' || event.type === 'scheduled-tasks-changed'
        // Events of other projects are passed over. A new connection, below, loads without such a
        // test, since events may have gone by while there was none.
        if (isOfTasks && event.projectId === projectId) void load()
      }),
      followStream(({ type }) => type === 'connected' && void load()),
    ]
    // A file of the project that holds a task may have changed.
    const look = () => void load()
    window.addEventListener('focus', look)
    // The listener has to be removed with the same function that was added, hence the constant
    // `look`. Without this cleanup, a project that was left would go on loading.
    return () => {
      stops.forEach((stop) => stop())
      window.removeEventListener('focus', look)
    }
  }, [projectId, load])
  return { tasks, failure, take, load }
}

/**
 * Shows the tasks of one project and opens the editor over them. `edited` holds the task itself
 * and not its id: a reload in the meantime does not change it, so the editor keeps the version
 * that its user began with.
 */
function TaskList({ project }: { project: ScopeProject }) {
  const { t } = useI18n()
  const { tasks, failure, take, load } = useTasks(project.id)
  /** "new": the editor is open for a new one. */
  const [edited, setEdited] = useState<ScheduledTask | 'new' | null>(null)
  // Before the first list there is nothing to show, so a failure fills the whole place. Later on
  // it is just a line above the tasks.
  if (!tasks) {
    if (failure === null) return <Placeholder isBusy />
    return (
      <LoadFailure title={t('sessions.scheduledTasks.dialog.toast.loadFailed')} onTryAgain={load}>
        {explainFailure(failure)}
      </LoadFailure>
    )
  }
  // Used in two places that exclude each other: in the placeholder of an empty list and in the
  // line above a filled one.
  const newTask = (
    <Button size="sm" onClick={() => setEdited('new')}>
      <Icon name="add" />
      {t('sessions.scheduledTasks.dialog.actions.newTask')}
    </Button>
  )
  // A saved list goes through `take` as a promise that is already fulfilled. It gets a number like
  // any other answer, and a load that is still under way can no longer undo it.
  return (
    <>
      {failure !== null && (
        <FailureLine className="px-page pb-2" onTryAgain={load}>
          {t('sessions.scheduledTasks.dialog.toast.loadFailed')}
        </FailureLine>
      )}
      {tasks.length === 0 && (
        <Placeholder icon="calendar-schedule" title={t('sessions.scheduledTasks.dialog.empty.noTasks')} action={newTask}>
          {t('sessions.scheduledTasks.dialog.empty.hint')}
        </Placeholder>
      )}
      {tasks.length > 0 && (
        <ScrollableOverlay outerClassName="min-h-0 grow" disableHorizontal preventOverscroll>
          <div className="flex flex-col gap-3 px-page pb-6">
            <div className="flex flex-wrap items-center justify-between gap-2">
              <p className="text-muted-foreground">{t('sessions.scheduledTasks.dialog.description')}</p>
              {newTask}
            </div>
            <ul className="flex flex-col gap-2">
              {sortTasks(tasks).map((task) => (
                <TaskCard key={task.id} {...{ task, project }} onChange={take} onReload={load} onEdit={() => setEdited(task)} />
              ))}
            </ul>
          </div>
        </ScrollableOverlay>
      )}
      {edited && (
        <TaskEditor
          project={project}
          task={edited === 'new' ? null : edited}
          onSaved={(saved) => void take(Promise.resolve(saved))}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  )
}

type TaskCardProps = {
  task: ScheduledTask
  project: ScopeProject
  /**
   * Takes the promise and not the finished list, so that the order of the requests counts and not
   * that of the answers. It rejects when the request fails, which `run` relies on.
   */
  onChange(tasks: Promise<ScheduledTask[]>): Promise<void>
  onReload(): Promise<void>
  onEdit(): void
}

/**
 * One task with its actions. Those that change something on the server go through `run`, which
 * locks the controls for that time and reports a failure.
 */
function TaskCard({ task, project, onChange, onReload, onEdit }: TaskCardProps) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const { name, enabled, schedule, state, loopFile, loopApproval, execution } = task
  const look = lookOfTask(task)
  const clock = useUIStore((state) => state.timeFormatPreference)

  // The controls stay locked until the reload after a failure is through as well. That reload is
  // needed: the failed change has used up a number in `take`, so the answer to an earlier load may
  // have been dropped. No error leaves this function.
  const run = async (action: () => Promise<unknown>, failure: string) => {
    setBusy(true)
    await action().catch((error: unknown) => {
      toast.failure(failure, error)
      return onReload()
    })
    setBusy(false)
  }
  /** A repository's prompt starts no work before the user has read it, also what stands far below. Answers what stands for the text. */
  const askForLoop = async (): Promise<string | null> => {
    const { prompt, parts, hash } = await readLoopText(project.id, task)
    // The parts follow the prompt, each under its name. Hidden characters are made visible first,
    // then any run of blank lines shrinks to one: "Tidy\n \n\n\nPush" becomes "Tidy\n\nPush". So
    // nothing is moved out of sight by empty space.
    const texts = [prompt, ...parts.map((part) => `${part.name}:\n${part.text}`)].map((text) =>
      revealHiddenCharacters(text).replace(/\n\s*\n/g, '\n\n'),
    )
    const isAllowed = await confirmQuestion.ask({
      title: t('sessions.scheduledTasks.dialog.loopFile.question', { taskName: name }),
      message: [t('sessions.scheduledTasks.dialog.loopFile.questionText'), ...texts].join('\n\n'),
      action: t('sessions.scheduledTasks.dialog.loopFile.allow'),
    })
    // The hash came along with the text that was shown, and it goes to the server with the switch.
    // Null means that the user declined.
    return isAllowed ? hash : null
  }
  const turn = (isOn: boolean) =>
    run(async () => {
      // Three outcomes: a hash after consent, null after a refusal, and undefined where no
      // question is needed, which is when switching off or when no approval is pending.
      const hash = isOn && loopApproval ? await askForLoop() : undefined
      // Compared with null alone, since undefined has to go through. After a refusal nothing is
      // sent, and the switch stays as it was.
      if (hash !== null) await onChange(switchTask(project.id, task, isOn, hash))
    }, t('sessions.scheduledTasks.dialog.toast.updateFailed'))
  // The session is sure to be there, since both the button and the toast action that lead here
  // exist only when `lastSessionId` is set.
  const openLast = () => {
    leave()
    void openSessionTarget(state.lastSessionId!)
  }
  const start = () =>
    run(async () => {
      // Noted before the request, so that it can be told afterwards whether the user has moved on
      // to something else in the meantime.
      const attention = noteAttention()
      try {
        const { sessionId, directory } = await runScheduledTask(project.id, task)
        // Read before the session is opened, so that the opening itself cannot count as a move.
        // The page is left only if the user was still waiting here.
        const isWaiting = !attention.hasMoved()
        openSessionFor(attention, { id: sessionId, directory }, t('sessions.scheduledTasks.dialog.toast.started'))
        if (isWaiting) leave()
      } catch (error) {
        // A task that is already queued or running is no failure: the user gets a notice, with a
        // way to the last session if there is one. Any other error goes on to `run`, which shows
        // it and reloads.
        const busy = readBusy(error)
        if (!busy) throw error
        const action = state.lastSessionId
          ? { label: t('sessions.scheduledTasks.dialog.actions.openSession'), onClick: () => openInSight(openLast) }
          : undefined
        toast.info(
          t(
            busy === 'queued'
              ? 'sessions.scheduledTasks.dialog.toast.alreadyQueued'
              : 'sessions.scheduledTasks.dialog.toast.alreadyRunning',
          ),
          { action },
        )
      }
      // Reached after a start as well as after the notice that the task is busy, as in both cases
      // the state shown may be out of date.
      await onReload()
    }, t('sessions.scheduledTasks.dialog.toast.runFailed'))
  // The question comes before `run`, so the card is not locked while it is open. If the task
  // stands in a file, the question names that file.
  const remove = async () => {
    const isConfirmed = await confirmQuestion.ask({
      title: t('sessions.scheduledTasks.dialog.confirm.deleteTask', { taskName: name }),
      message: loopFile && t('sessions.scheduledTasks.dialog.confirm.deleteLoopFile', { file: loopFile }),
      action: t('sessions.scheduledTasks.dialog.confirm.delete'),
      destructive: true,
    })
    if (isConfirmed)
      await run(() => onChange(deleteScheduledTask(project.id, task)), t('sessions.scheduledTasks.dialog.toast.deleteFailed'))
  }
  // A task with a `loopFile` is edited in that file, so the chat is shown with the file open and
  // not the task editor.
  const edit = () => {
    if (!loopFile) return onEdit()
    showChat()
    useUIStore.getState().openContextFile(project.path, loopFile)
  }

  // While an approval is pending, the switch stands at off even if the task is enabled, so that
  // pressing it asks for consent, and the button to run it is missing. Names, prompts and errors
  // are in `bdi`, so that their writing direction does not disturb the text around them. With the
  // status "running", the time of the last run is worded as the start of the present one.
  return (
    <li className="flex flex-col gap-1.5 rounded-lg border bg-elevated p-3">
      <div className="flex items-center gap-3">
        <bdi className={`min-w-0 grow truncate font-medium ${enabled ? '' : 'text-muted-foreground'}`}>{name}</bdi>
        {look && <StatusBadge tone={look.tone}>{t(look.label)}</StatusBadge>}
        <ToggleSwitch
          checked={enabled && !loopApproval}
          disabled={isBusy}
          aria-label={t('sessions.scheduledTasks.dialog.taskToggle.aria', { taskName: name })}
          onCheckedChange={(isOn) => void turn(isOn)}
        />
      </div>
      <p>{describeSchedule(schedule, clock, t)}</p>
      <p className="line-clamp-2 wrap-anywhere text-muted-foreground">
        <bdi>{execution.prompt}</bdi>
      </p>
      <TaskFacts task={task} directory={project.path} />
      {loopFile && (
        <p className="truncate text-meta text-muted-foreground">{t('sessions.scheduledTasks.dialog.loopFile.note', { file: loopFile })}</p>
      )}
      {loopApproval && (
        <p className="text-warning">
          {t(
            loopApproval === 'outdated'
              ? 'sessions.scheduledTasks.dialog.loopFile.changedSinceEnabled'
              : 'sessions.scheduledTasks.dialog.loopFile.enableOnThisComputer',
          )}
        </p>
      )}
      {state.lastError && (
        <p role="status" className="rounded-md bg-error-background px-2.5 py-1.5 wrap-anywhere text-error">
          <bdi>{state.lastErrorText ? writeServerTextNow(state.lastErrorText) : state.lastError}</bdi>
        </p>
      )}
      <div className="mv-touch-buttons flex flex-wrap items-center gap-1">
        <span className="flex flex-wrap gap-x-3 text-meta text-muted-foreground">
          {state.nextRunAt && (
            <span>
              {t('sessions.scheduledTasks.dialog.nextRun', {
                time: formatRun(state.nextRunAt, clock, schedule),
                distance: formatDistance(state.nextRunAt),
              })}
            </span>
          )}
          {state.lastRunAt && (
            <span>
              {t(`sessions.scheduledTasks.dialog.${state.lastStatus === 'running' ? 'runningSince' : 'lastRun'}`, {
                time: formatRun(state.lastRunAt, clock, schedule),
              })}
            </span>
          )}
        </span>
        <span className="ms-auto flex flex-wrap items-center justify-end gap-1">
          {state.lastSessionId && (
            <Button variant="ghost" size="xs" onClick={openLast}>
              {t('sessions.scheduledTasks.dialog.actions.openSession')}
            </Button>
          )}
          {!loopApproval && (
            <Button variant="ghost" size="xs" disabled={isBusy} onClick={() => void start()}>
              {t('sessions.scheduledTasks.dialog.actions.runNow')}
            </Button>
          )}
          <Button variant="ghost" size="xs" disabled={isBusy} onClick={edit}>
            {t('sessions.scheduledTasks.dialog.actions.edit')}
          </Button>
          <IconButton
            icon="delete-bin"
            className="size-6"
            iconClassName="size-3.5"
            disabled={isBusy}
            label={t('sessions.scheduledTasks.dialog.actions.deleteAria', { taskName: name })}
            onClick={() => void remove()}
          />
        </span>
      </div>
    </li>
  )
}

/** Where the prompt goes and who gets it, as far as that is not the usual. */
function TaskFacts({ task: { targetSessionId, execution, loopFile }, directory }: { task: ScheduledTask; directory: string }) {
  const { t } = useI18n()
  const title = useSessionTitle(targetSessionId)
  const { useDefaults, providerID, modelID, variant, agent, permissionAutoAccept } = execution
  const provider = useConfigStore((state) => selectProvidersForDirectory(state, directory).find(({ id }) => id === providerID))
  const facts = [
    targetSessionId && t('common.labelled', { label: t('sessions.scheduledTasks.editor.target'), value: title }),
    !useDefaults && [getModelDisplayName(provider, modelID), variant].filter(Boolean).join(' · '),
    (!useDefaults || loopFile) && agent && `@${agent}`,
    permissionAutoAccept && t('sessions.scheduledTasks.editor.autoAccept'),
  ].filter(Boolean)
  // Without facts there is no empty line. The tooltip gives the full ids of provider and model,
  // unless the defaults are used.
  return (
    facts.length > 0 && (
      <p title={useDefaults ? undefined : `${providerID}/${modelID}`} className="truncate text-meta text-muted-foreground">
        {facts.join(' · ')}
      </p>
    )
  )
}
