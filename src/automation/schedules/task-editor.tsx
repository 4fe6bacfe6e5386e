/*
 * Creates or edits one scheduled task in a dialog. The outer component decides whether the dialog
 * may close and knows whether anything was changed, while the form inside holds the fields and
 * builds a draft from them. Name, prompt and time are kept under an id as soon as something
 * changes, and put back when the same form is opened again. Saving sends the version that the
 * draft is based on. If the task has changed since, both edits are joined and saved again, with a
 * question to the user only where they clash.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ScheduledTask, TaskDraft } from '../../contract/scheduled-tasks'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { randomId } from '../../lib/random-id'
import { keepForm, readLeftForm } from '../../kit/left-forms'
import { readFirstWish, SessionChoiceRows, useOfferedChoice } from '../../kit/pickers/session-choice-rows'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { getRuntimeKey } from '../../runtime/endpoint'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { FailureLine } from '../../ui/load-failure'
import { NumberInput } from '../../ui/number-input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { describeSchedule, formatRun } from './describe-task'
import { joinDrafts } from './join-drafts'
import { TaskPromptField } from './task-prompt-field'
import { isTaskGone, readChangedTask, resolveEligibleTargets, saveScheduledTask } from './tasks-api'
import { useSessionTitle } from './use-session-title'
import { findHindrance, listNextRuns, readWhen, scheduleKinds, type When, WhenFields, writeSchedule } from './when-fields'

type TaskEditorProps = {
  project: ScopeProject
  /** Null: a new one. */
  task: ScheduledTask | null
  /**
   * Gets the list of tasks that the server answered with, not just the saved one, and is called
   * before `onClose`.
   */
  onSaved(tasks: ScheduledTask[]): void
  onClose(): void
}

/** Belongs to the project and server that it was opened for. */
export function TaskEditor({ project, task, onSaved, onClose }: TaskEditorProps) {
  const { t } = useI18n()
  // Goes to true with the first edit and never back, so undoing an edit by hand still leads to the
  // question on leaving.
  const [isChanged, setChanged] = useState(false)
  // The version is part of the id, so what was kept for an older state of the task is not put into
  // a newer one. A new task has neither id nor version, and both become null in the JSON, so new
  // tasks of one project share one kept form.
  const formId = JSON.stringify([getRuntimeKey(), 'scheduled-task', project.id, task?.id, task?.version])
  /** Then nobody has to say any more whether the form may go. */
  const [closed] = useState(() => new AbortController())
  // Closes without asking, after saving or once the user has agreed. An open question is withdrawn
  // first, and the kept form is cleared so that it does not come back next time.
  const close = () => {
    closed.abort()
    keepForm(formId, null)
    onClose()
  }
  // The way out for the cancel button and for the dialog's own closing. An untouched form goes at
  // once, otherwise the user has to agree first.
  const leave = async () => {
    const question = {
      title: t('sessions.scheduledTasks.editor.discard.question'),
      action: t('sessions.scheduledTasks.editor.discard.action'),
      destructive: true,
    }
    if (!isChanged || (await confirmQuestion.ask(question, closed.signal))) close()
  }
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && void leave()}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>{t(task ? 'sessions.scheduledTasks.editor.titleEdit' : 'sessions.scheduledTasks.editor.titleNew')}</DialogTitle>
        </DialogHeader>
        <TaskForm
          {...{ project, task, onSaved, formId, isChanged }}
          onChange={() => setChanged(true)}
          onClose={close}
          onLeave={() => void leave()}
        />
      </DialogContent>
    </Dialog>
  )
}

/**
 * `onLeave` may ask the user first, `onClose` does not. `isChanged` comes from outside because the
 * dialog needs it too when it closes.
 */
type TaskFormProps = TaskEditorProps & { formId: string; isChanged: boolean; onChange(): void; onLeave(): void }

function TaskForm({ project, task, formId, isChanged, onSaved, onChange, onClose, onLeave }: TaskFormProps) {
  const { t } = useI18n()
  /** Of a new one: saved a second time, as when the answer was lost, it is still the same. */
  const [newId] = useState(randomId)
  // The fields take their values from the task once, when the form is mounted. They do not follow
  // the task afterwards, so nothing that happens elsewhere overwrites what is being typed.
  const [name, setName] = useState(task?.name ?? '')
  const [prompt, setPrompt] = useState(task?.execution.prompt ?? '')
  const [when, setWhen] = useState(() => readWhen(task?.schedule))
  const [target, setTarget] = useState(task?.targetSessionId ?? '')
  // `useDefaults` stands after the spread, so a new task begins with the defaults whatever the
  // first wish contains. The prompt in here is not the one that gets saved: it has its own state,
  // which `writeDraft` uses.
  const [execution, setExecution] = useState(() => task?.execution ?? { prompt: '', ...readFirstWish(null), useDefaults: true as const })
  const [isSaving, setSaving] = useState(false)
  // An effect event sees the present fields without being a dependency of the effect, which would
  // otherwise read the kept form again at each keystroke. With `??`, a name that was emptied is
  // put back as empty too. Calling `onChange` makes the form count as changed, so leaving it asks
  // again.
  const putBack = useEffectEvent((left: Partial<{ name: string; prompt: string; when: When }>) => {
    setName(left.name ?? name)
    setPrompt(left.prompt ?? prompt)
    setWhen({ ...when, ...left.when })
    onChange()
  })
  useEffect(() => void readLeftForm(formId).then((left) => left && putBack(left)), [formId])
  // Nothing is kept before the first change, so merely opening and closing a task leaves no form
  // behind.
  useEffect(() => {
    if (isChanged) keepForm(formId, { name, prompt, when })
  }, [isChanged, formId, name, prompt, when])
  const fieldsRef = useRef<HTMLDivElement>(null)
  const { choice, variants } = useOfferedChoice({ variant: '', agent: '', ...execution }, project.path, 'taskEditor')
  // Builds on the held value and not on that of the render, so that two changes in a row do not
  // undo each other.
  const changeWhen = (change: Partial<When>) => setWhen((held) => ({ ...held, ...change }))
  // The switches store off as undefined, not as false. joinDrafts compares JSON, in which false
  // would differ from a field that was never set and would look like a change.
  const changeExecution = (change: Partial<typeof execution>) => setExecution((held) => ({ ...held, ...change }))
  const schedule = writeSchedule(when)
  // Worked out anew at each render from the fields as they stand. An empty list means that this
  // schedule never runs, and then the reason is shown in place of the times.
  const runs = listNextRuns(schedule)
  const clock = useUIStore((state) => state.timeFormatPreference)
  /** A line ends only between two of them. */
  const writeRun = (run: number) => formatRun(run, clock, schedule).replace(/\s/g, '\u00a0')
  const { useDefaults, permissionAutoAccept, goalEnabled, goalTokenBudget } = execution
  // Name and prompt need more than blanks, the schedule needs a run to come, and without the
  // defaults a model has to be chosen. `isSaving` keeps a second press from sending the draft
  // twice.
  const canSave = name.trim() !== '' && prompt.trim() !== '' && runs.length > 0 && (useDefaults || Boolean(choice.modelID)) && !isSaving

  // Reports the change itself and does not depend on an event from the prompt field reaching the
  // wrapper around the fields.
  const changePrompt = (text: string) => {
    setPrompt(text)
    onChange()
  }
  // A new task is on. One that was switched off stays off if its old schedule still has runs to
  // come, and is switched on if it has none. An empty agent or variant becomes undefined, because
  // joinDrafts would take "" and a missing value for different ones. The budget goes along only if
  // the goal is on.
  const writeDraft = (): TaskDraft => ({
    // A task whose time was over has been switched off by that alone: it gets a new time in order to run.
    id: task?.id ?? newId,
    name: name.trim(),
    targetSessionId: target,
    enabled: !task || task.enabled || listNextRuns(task.schedule).length === 0,
    schedule,
    execution: {
      prompt,
      providerID: choice.providerID,
      modelID: choice.modelID,
      agent: choice.agent || undefined,
      // Somebody who saves before the models are there has chosen nothing else.
      variant: choice.variant || (variants.length === 0 && choice.modelID === execution.modelID ? execution.variant : '') || undefined,
      useDefaults,
      permissionAutoAccept,
      goalEnabled,
      goalTokenBudget: goalEnabled && goalTokenBudget,
    },
  })
  const save = async () => {
    setSaving(true)
    try {
      // Waits also for the questions that may come up on the way, so the save button stays locked
      // while they are open.
      const tasks = await saveWithOthers(project.id, task, writeDraft(), t)
      // The user wants to go on editing: the dialog stays open with its fields, and `finally`
      // unlocks the button.
      if (!tasks) return
      onSaved(tasks)
      onClose()
    } catch (error) {
      // The form stays open after a failure, so nothing typed is lost and saving can be tried
      // again.
      toast.failure(t('sessions.scheduledTasks.editor.toast.saveFailed'), error)
    } finally {
      setSaving(false)
    }
  }

  // The wrapper notices edits in one place: change events bubble up from the inputs, and a press
  // on any button inside counts as well, since buttons send no change event. So pressing a choice
  // that is already set also marks the form as changed.
  return (
    <>
      <div
        ref={fieldsRef}
        className="relative flex min-w-0 flex-col gap-4"
        onChange={onChange}
        onClick={({ target: pressed }) => (pressed as Element).closest('button') && onChange()}
      >
        <Field label={t('sessions.scheduledTasks.editor.name')} isRequired>
          <Input value={name} maxLength={200} onChange={(event) => setName(event.target.value)} />
        </Field>
        <div className="flex flex-col gap-1.5">
          <span className="text-muted-foreground">
            {t('sessions.scheduledTasks.editor.prompt')}
            <RequiredMark />
          </span>
          <TaskPromptField value={prompt} directory={project.path} containerRef={fieldsRef} onChange={changePrompt} />
        </div>
        <div className="flex flex-col gap-2">
          <span className="text-muted-foreground">
            {t('sessions.scheduledTasks.editor.when')}
            <RequiredMark />
          </span>
          <SettingsSegmentedControl
            aria-label={t('sessions.scheduledTasks.editor.when')}
            value={when.kind}
            options={scheduleKinds.map((kind) => ({ value: kind, label: t(`sessions.scheduledTasks.editor.kind.${kind}`) }))}
            onChange={(kind) => changeWhen({ kind })}
          />
          <WhenFields when={when} onChange={changeWhen} />
          <p role="status" className="text-meta text-muted-foreground">
            {runs.length > 0
              ? t('sessions.scheduledTasks.editor.nextRuns', { times: runs.map(writeRun).join('\u00a0· ') })
              : t(findHindrance(schedule))}
          </p>
        </div>
        <TargetField project={project} target={target} onChange={setTarget} />
        <SwitchRow
          label={t(target ? 'sessions.scheduledTasks.editor.useTargets' : 'sessions.scheduledTasks.editor.useDefaults')}
          isOn={useDefaults === true}
          onSwitch={(isOn) => changeExecution({ useDefaults: isOn || undefined })}
        />
        {!useDefaults && (
          <div className="flex flex-col gap-2">
            <SessionChoiceRows {...{ choice, variants }} directory={project.path} onChange={changeExecution} />
          </div>
        )}
        <SwitchRow
          label={t('sessions.scheduledTasks.editor.autoAccept')}
          hint={t('sessions.scheduledTasks.editor.autoAcceptHint')}
          isOn={permissionAutoAccept === true}
          onSwitch={(isOn) => changeExecution({ permissionAutoAccept: isOn || undefined })}
        />
        <details className="group flex flex-col" open={Boolean(goalEnabled) || undefined}>
          <summary className="flex w-fit cursor-pointer items-center gap-1 rounded-sm text-muted-foreground hover:text-foreground [&::-webkit-details-marker]:hidden">
            <Icon name="arrow-right-s" className="-ms-1 group-open:rotate-90 rtl:group-open:-rotate-90" />
            {t('sessions.scheduledTasks.editor.more')}
          </summary>
          <div className="flex flex-col gap-3 pt-3">
            <SwitchRow
              label={t('sessions.scheduledTasks.editor.goal.label')}
              isOn={goalEnabled === true}
              onSwitch={(isOn) => changeExecution({ goalEnabled: isOn || undefined })}
            />
            {goalEnabled && (
              <div className="flex items-center justify-between gap-4">
                {t('sessions.scheduledTasks.editor.goal.budget')}
                <NumberInput
                  aria-label={t('sessions.scheduledTasks.editor.goal.budget')}
                  value={goalTokenBudget ?? null}
                  min={1_000}
                  max={100_000_000}
                  step={50_000}
                  fallbackValue={150_000}
                  className="w-28"
                  deferExternalValueWhileFocused
                  onClear={() => changeExecution({ goalTokenBudget: undefined })}
                  onValueChange={(budget) => changeExecution({ goalTokenBudget: budget })}
                />
              </div>
            )}
          </div>
        </details>
      </div>
      <DialogFooter>
        <Button size="sm" variant="outline" onClick={onLeave}>
          {t('sessions.scheduledTasks.editor.cancel')}
        </Button>
        <Button size="sm" disabled={!canSave} onClick={() => void save()}>
          {t('sessions.scheduledTasks.editor.save')}
        </Button>
      </DialogFooter>
    </>
  )
}

/** Others may have changed the task since it was opened, or deleted it. Null: the user wants to go on editing. */
async function saveWithOthers(
  projectId: string,
  task: ScheduledTask | null,
  draft: TaskDraft,
  t: Translate,
): Promise<ScheduledTask[] | null> {
  try {
    // The `await` is needed: without it a rejected promise would leave the function past the
    // `catch`. The version tells the server which state the draft is based on, and a new task
    // sends none.
    return await saveScheduledTask(projectId, draft, task?.version)
  } catch (error) {
    const theirs = readChangedTask(error)
    // Two errors are dealt with here: the task was changed, or it is gone, which counts only if
    // there was one to begin with. The rest goes to the caller, which shows it in a toast.
    if (!theirs && !(task && isTaskGone(error))) throw error
    if (!theirs) {
      const isNew = await confirmQuestion.ask({
        title: t('sessions.scheduledTasks.editor.gone.question'),
        action: t('sessions.scheduledTasks.editor.gone.action'),
      })
      // Saved as a new task, with a fresh id and without a version, so that it no longer refers to
      // the deleted one.
      return isNew ? saveWithOthers(projectId, null, { ...draft, id: randomId() }, t) : null
    }
    const joined = joinDrafts(task!, draft, theirs)
    const { timeFormatPreference } = useUIStore.getState()
    const question = {
      title: t('sessions.scheduledTasks.editor.clash.question'),
      action: t('sessions.scheduledTasks.editor.clash.action'),
      message: t('sessions.scheduledTasks.editor.clash.message', {
        schedule: describeSchedule(theirs.schedule, timeFormatPreference, t),
        prompt: theirs.execution.prompt,
      }),
    }
    // On the next try their state is the base and gives the version. If the task was opened at
    // version 3 and they saved 4, the joined draft is sent as based on 4. Should somebody save 5
    // in the meantime, it is joined again, now against 4. This goes on until a save succeeds, the
    // user declines or another error comes.
    return joined.isClash && !(await confirmQuestion.ask(question)) ? null : saveWithOthers(projectId, theirs, joined.draft, t)
  }
}

/**
 * Hidden from screen readers, for which a bare star would only be noise in the label.
 */
const RequiredMark = () => (
  <span aria-hidden="true" className="text-error">
    {' '}
    *
  </span>
)

/**
 * The control lies inside the label, so the two belong together without an id.
 */
function Field({ label, isRequired = false, children }: { label: string; isRequired?: boolean; children: ReactNode }) {
  return (
    <label className="flex flex-col gap-1.5">
      <span className="text-muted-foreground">
        {label}
        {isRequired && <RequiredMark />}
      </span>
      {children}
    </label>
  )
}

function SwitchRow({ label, hint, isOn, onSwitch }: { label: string; hint?: string; isOn: boolean; onSwitch(isOn: boolean): void }) {
  return (
    <label className="flex items-start justify-between gap-4">
      <span>
        {label}
        {hint && <span className="block text-meta text-muted-foreground">{hint}</span>}
      </span>
      <ToggleSwitch checked={isOn} onCheckedChange={onSwitch} />
    </label>
  )
}

/**
 * The limit on the sessions that are sent to be checked and then offered. Since the newest come
 * first, it is the oldest that drop out.
 */
const mostTargets = 200
/**
 * Stands for the empty target within the select. It is turned back into an empty string before it
 * reaches the form.
 */
const newSession = 'new'

function TargetField({ project, target, onChange }: { project: ScopeProject; target: string; onChange(sessionId: string): void }) {
  const { t } = useI18n()
  // Read once on mounting and not subscribed to, so the choices do not move while the dialog is
  // open and the check is not repeated with each change of a session. Sessions with a parent and
  // archived ones are left out.
  const [sessions] = useState(() => {
    const all = [...useGlobalSessions.getState().entityById.values()].filter((session) => !session.parentID && !session.time.archived)
    return all.toSorted((one, other) => other.time.updated - one.time.updated).slice(0, mostTargets)
  })
  // Empty until the answer is there: up to then, a new session and the present target are the only
  // choices.
  const [eligible, setEligible] = useState<ReadonlySet<string>>(new Set())
  const [hasFailed, setFailed] = useState(false)
  // Its value means nothing: counting up makes the effect run again after a failure.
  const [tries, setTries] = useState(0)
  useEffect(() => {
    // Each run of the effect has its own flag. The cleanup clears it, so an answer that comes
    // after another try or after closing changes nothing.
    let isCurrent = true
    // A session whose directory cannot be resolved is sent with an empty one, and the check
    // decides about it.
    const candidates = sessions.map((session) => ({ sessionId: session.id, directory: resolveSessionDirectory(session) ?? '' }))
    resolveEligibleTargets(project.id, candidates).then(
      (found) => {
        if (!isCurrent) return
        setEligible(found)
        setFailed(false)
      },
      () => isCurrent && setFailed(true),
    )
    return () => {
      isCurrent = false
    }
  }, [project.id, sessions, tries])
  const targetTitle = useSessionTitle(target)
  // The present target has an entry of its own, so it is taken out here to avoid showing it twice.
  // That entry is there even if the target is not eligible or not among the newest, so opening an
  // old task does not lose its session.
  const others = sessions.filter(({ id }) => eligible.has(id) && id !== target)
  const label = t('sessions.scheduledTasks.editor.target')
  return (
    <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
      <span>{label}</span>
      <Select value={target || newSession} onValueChange={(id) => onChange(id === newSession ? '' : id)}>
        <SelectTrigger aria-label={label} className="max-w-72">
          <SelectValue>{target ? targetTitle : t('sessions.scheduledTasks.editor.target.new')}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={newSession}>{t('sessions.scheduledTasks.editor.target.new')}</SelectItem>
          {target && <SelectItem value={target}>{targetTitle}</SelectItem>}
          {others.map(({ id, title }) => (
            <SelectItem key={id} value={id}>
              {title.trim() || t('commandPalette.session.untitled')}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      {hasFailed && (
        <FailureLine className="basis-full" onTryAgain={() => setTries(tries + 1)}>
          {t('sessions.scheduledTasks.editor.target.failed')}
        </FailureLine>
      )}
    </div>
  )
}
