import { type ReactNode, useEffect, useState } from 'react'
import type { ScheduledTask, TaskDraft, TaskSchedule } from '../../contract/scheduled-tasks'
import { findScheduleFault, nextRuns } from '../../contract/schedule-times'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { readSessionChoice, SessionChoiceRows, useOfferedChoice } from '../../kit/pickers/session-choice-rows'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { resolveSessionDirectory } from '../../sessions/lists/session-records'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { NumberInput } from '../../ui/number-input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { Textarea } from '../../ui/textarea'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { formatRun, weekdayName } from './describe-task'
import { resolveEligibleTargets, saveScheduledTask } from './tasks-api'

type Kind = TaskSchedule['kind']
/** All that the form can hold at once: who tries another kind finds the former one as it was. */
type When = { kind: Kind; times: string[]; weekdays: number[]; date: string; time: string; cron: string; timezone: string }

const kinds: readonly Kind[] = ['daily', 'weekly', 'once', 'cron']
const ownZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'
const today = () => {
  const now = new Date()
  return new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 10)
}

function readWhen(schedule: TaskSchedule | undefined): When {
  return { kind: 'daily', times: ['09:00'], weekdays: [1], date: today(), time: '09:00', cron: '', timezone: ownZone(), ...schedule }
}

function writeSchedule({ kind, times, weekdays, date, time, cron, timezone }: When): TaskSchedule {
  const sorted = [...new Set(times.filter(Boolean))].sort()
  if (kind === 'cron') return { kind, timezone, cron: cron.trim() }
  if (kind === 'once') return { kind, timezone, date, time }
  return kind === 'daily' ? { kind, timezone, times: sorted } : { kind, timezone, times: sorted, weekdays: weekdays.toSorted() }
}

/** Empty while the schedule can't run. */
function listNextRuns(schedule: TaskSchedule): number[] {
  if (findGap(schedule) !== null || findScheduleFault(schedule)) return []
  return nextRuns(schedule, Date.now(), schedule.kind === 'once' ? 1 : 3)
}

/** What is still to be filled in. Browsers answer a date or time that is half written as an empty one. */
function findGap(schedule: TaskSchedule): TranslationKey | null {
  const { kind } = schedule
  if (kind === 'cron') return schedule.cron ? null : 'sessions.scheduledTasks.editor.validation.cronRequired'
  if (kind === 'once') return schedule.date && schedule.time ? null : 'sessions.scheduledTasks.editor.validation.dateAndTimeRequired'
  if (schedule.times.length === 0) return 'sessions.scheduledTasks.editor.validation.atLeastOneTime'
  return kind === 'weekly' && schedule.weekdays.length === 0 ? 'sessions.scheduledTasks.editor.validation.atLeastOneWeekday' : null
}

/** Why a schedule without a next run can't be saved. */
function findHindrance(schedule: TaskSchedule): TranslationKey {
  const fault = schedule.kind === 'cron' ? 'sessions.scheduledTasks.editor.validation.cronInvalid' : 'sessions.scheduledTasks.editor.validation.timeIsOver'
  return findGap(schedule) ?? fault
}

type TaskEditorProps = {
  project: ScopeProject
  /** Null: a new one. */
  task: ScheduledTask | null
  onSaved(tasks: ScheduledTask[]): void
  onClose(): void
}

/** Belongs to the project and server that it was opened for. */
export function TaskEditor({ project, task, onSaved, onClose }: TaskEditorProps) {
  const { t } = useI18n()
  const [isChanged, setChanged] = useState(false)
  const leave = async () => {
    const question = { title: t('sessions.scheduledTasks.editor.discard.question'), action: t('sessions.scheduledTasks.editor.discard.action'), destructive: true }
    if (!isChanged || (await confirmQuestion.ask(question))) onClose()
  }
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && void leave()}>
      <DialogContent className="max-w-xl">
        <DialogHeader><DialogTitle>{t(task ? 'sessions.scheduledTasks.editor.titleEdit' : 'sessions.scheduledTasks.editor.titleNew')}</DialogTitle></DialogHeader>
        <TaskForm {...{ project, task, onSaved }} onChange={() => setChanged(true)} onClose={onClose} onLeave={() => void leave()} />
      </DialogContent>
    </Dialog>
  )
}

function TaskForm({ project, task, onSaved, onChange, onClose, onLeave }: TaskEditorProps & { onChange(): void; onLeave(): void }) {
  const { t } = useI18n()
  const [name, setName] = useState(task?.name ?? '')
  const [prompt, setPrompt] = useState(task?.execution.prompt ?? '')
  const [when, setWhen] = useState(() => readWhen(task?.schedule))
  const [target, setTarget] = useState(task?.targetSessionId ?? '')
  const [execution, setExecution] = useState(() => task?.execution ?? { prompt: '', ...readSessionChoice(), useDefaults: true as const })
  const [isSaving, setSaving] = useState(false)
  const { choice, variants } = useOfferedChoice({ variant: '', agent: '', ...execution }, project.path, 'taskEditor')
  const changeWhen = (change: Partial<When>) => setWhen((held) => ({ ...held, ...change }))
  const changeExecution = (change: Partial<typeof execution>) => setExecution((held) => ({ ...held, ...change }))
  const schedule = writeSchedule(when)
  const runs = listNextRuns(schedule)
  const { useDefaults, permissionAutoAccept, goalEnabled, goalTokenBudget } = execution
  const canSave = name.trim() !== '' && prompt.trim() !== '' && runs.length > 0 && (useDefaults || Boolean(choice.modelID)) && !isSaving

  const save = async () => {
    setSaving(true)
    const draft: TaskDraft = {
      // A task whose time was over has been switched off by that alone: it gets a new time in order to run.
      id: task?.id, name: name.trim(), targetSessionId: target, enabled: !task || task.enabled || listNextRuns(task.schedule).length === 0, schedule,
      execution: {
        prompt, providerID: choice.providerID, modelID: choice.modelID, variant: choice.variant || undefined, agent: choice.agent || undefined,
        useDefaults, permissionAutoAccept, goalEnabled, goalTokenBudget: goalEnabled && goalTokenBudget,
      },
    }
    try {
      onSaved(await saveScheduledTask(project.id, draft))
      onClose()
      toast.success(t('sessions.scheduledTasks.dialog.toast.saved'))
    } catch (error) {
      toast.failure(t('sessions.scheduledTasks.editor.toast.saveFailed'), error)
      setSaving(false)
    }
  }

  return (
    <>
      <div className="flex min-w-0 flex-col gap-4" onChange={onChange} onClick={({ target: pressed }) => (pressed as Element).closest('button') && onChange()}>
        <Field label={t('sessions.scheduledTasks.editor.name')}><Input value={name} maxLength={200} onChange={(event) => setName(event.target.value)} /></Field>
        <Field label={t('sessions.scheduledTasks.editor.prompt')}><Textarea rows={4} value={prompt} onChange={(event) => setPrompt(event.target.value)} /></Field>
        <div className="flex flex-col gap-2">
          <span className="text-muted-foreground">{t('sessions.scheduledTasks.editor.when')}</span>
          <SettingsSegmentedControl
            aria-label={t('sessions.scheduledTasks.editor.when')}
            value={when.kind}
            options={kinds.map((kind) => ({ value: kind, label: t(`sessions.scheduledTasks.editor.kind.${kind}`) }))}
            onChange={(kind) => changeWhen({ kind })}
          />
          <WhenFields when={when} onChange={changeWhen} />
          <p role="status" className="text-meta text-muted-foreground">
            {runs.length > 0 ? t('sessions.scheduledTasks.editor.nextRuns', { times: runs.map(formatRun).join(' · ') }) : t(findHindrance(schedule))}
          </p>
        </div>
        <TargetField project={project} target={target} onChange={setTarget} />
        <SwitchRow label={t('sessions.scheduledTasks.editor.useDefaults')} isOn={useDefaults === true} onSwitch={(isOn) => changeExecution({ useDefaults: isOn || undefined })} />
        {!useDefaults && <div className="flex flex-col gap-2"><SessionChoiceRows {...{ choice, variants }} directory={project.path} onChange={changeExecution} /></div>}
        <details className="flex flex-col" open={Boolean(permissionAutoAccept || goalEnabled) || undefined}>
          <summary className="w-fit cursor-pointer rounded-sm text-muted-foreground hover:text-foreground">{t('sessions.scheduledTasks.editor.more')}</summary>
          <div className="flex flex-col gap-3 pt-3">
            <SwitchRow
              label={t('sessions.scheduledTasks.editor.autoAccept')} hint={t('sessions.scheduledTasks.editor.autoAcceptHint')}
              isOn={permissionAutoAccept === true} onSwitch={(isOn) => changeExecution({ permissionAutoAccept: isOn || undefined })}
            />
            <SwitchRow label={t('sessions.scheduledTasks.editor.goal.label')} isOn={goalEnabled === true} onSwitch={(isOn) => changeExecution({ goalEnabled: isOn || undefined })} />
            {goalEnabled && (
              <div className="flex items-center justify-between gap-4">
                {t('sessions.scheduledTasks.editor.goal.budget')}
                <NumberInput
                  aria-label={t('sessions.scheduledTasks.editor.goal.budget')} value={goalTokenBudget ?? null} min={1_000} max={100_000_000} step={50_000}
                  fallbackValue={150_000} className="w-28" deferExternalValueWhileFocused
                  onClear={() => changeExecution({ goalTokenBudget: undefined })} onValueChange={(budget) => changeExecution({ goalTokenBudget: budget })}
                />
              </div>
            )}
          </div>
        </details>
      </div>
      <DialogFooter>
        <Button size="sm" variant="outline" onClick={onLeave}>{t('sessions.scheduledTasks.editor.cancel')}</Button>
        <Button size="sm" disabled={!canSave} onClick={() => void save()}>{t('sessions.scheduledTasks.editor.save')}</Button>
      </DialogFooter>
    </>
  )
}

function Field({ label, children }: { label: string; children: ReactNode }) {
  return <label className="flex flex-col gap-1.5"><span className="text-muted-foreground">{label}</span>{children}</label>
}

function SwitchRow({ label, hint, isOn, onSwitch }: { label: string; hint?: string; isOn: boolean; onSwitch(isOn: boolean): void }) {
  return (
    <label className="flex items-start justify-between gap-4">
      <span>{label}{hint && <span className="block text-meta text-muted-foreground">{hint}</span>}</span>
      <ToggleSwitch checked={isOn} onCheckedChange={onSwitch} />
    </label>
  )
}

const cronExamples = [
  ['*/5 * * * *', 'every5min'], ['0 * * * *', 'everyHour'], ['0 9 * * 1', 'monday9am'], ['0 9,17 * * *', '9am5pm'], ['0 0 1 * *', 'firstOfMonth'],
] as const

function WhenFields({ when, onChange }: { when: When; onChange(change: Partial<When>): void }) {
  const { t } = useI18n()
  const { kind, times, weekdays, date, time, cron, timezone } = when
  const zones = [...new Set([timezone, ...(Intl.supportedValuesOf?.('timeZone') ?? ['UTC'])])]
  const timeLabel = t('sessions.scheduledTasks.editor.time')
  return (
    <>
      {kind === 'weekly' && (
        <div role="group" aria-label={t('sessions.scheduledTasks.editor.weekdays')} className="flex flex-wrap gap-1">
          {[1, 2, 3, 4, 5, 6, 0].map((day) => (
            <Button
              key={day} variant="chip" size="xs" className="pointer-coarse:h-9" aria-pressed={weekdays.includes(day)}
              onClick={() => onChange({ weekdays: weekdays.includes(day) ? weekdays.filter((other) => other !== day) : [...weekdays, day] })}
            >
              {weekdayName(day)}
            </Button>
          ))}
        </div>
      )}
      {kind === 'cron' && (
        <>
          <Input
            aria-label={t('sessions.scheduledTasks.editor.cronExpression.label')} title={t('sessions.scheduledTasks.editor.cronExpression.label')}
            placeholder={t('sessions.scheduledTasks.editor.cronExpression.placeholder')} value={cron} className="font-mono" onChange={(event) => onChange({ cron: event.target.value })}
          />
          <div role="group" aria-label={t('sessions.scheduledTasks.editor.cronExpression.examples')} className="flex flex-wrap gap-1">
            {cronExamples.map(([example, name]) => (
              <Button
                key={example} variant="chip" size="xs" className="pointer-coarse:h-9" title={example} aria-pressed={cron.trim() === example}
                onClick={() => onChange({ cron: example })}
              >
                {t(`sessions.scheduledTasks.editor.cronExpression.examples.${name}`)}
              </Button>
            ))}
          </div>
        </>
      )}
      <div className="flex flex-wrap items-center gap-2">
        {kind === 'once' && (
          <>
            <Input type="date" aria-label={t('sessions.scheduledTasks.editor.date')} value={date} className="w-auto" onChange={(event) => onChange({ date: event.target.value })} />
            <Input type="time" aria-label={timeLabel} value={time} className="w-auto" onChange={(event) => onChange({ time: event.target.value })} />
          </>
        )}
        {(kind === 'daily' || kind === 'weekly') && (
          <>
            {times.map((each, index) => (
              <span key={index} className="flex items-center">
                <Input type="time" aria-label={timeLabel} value={each} className="w-auto" onChange={(event) => onChange({ times: times.with(index, event.target.value) })} />
                {times.length > 1 && (
                  <IconButton icon="close" label={t('sessions.scheduledTasks.editor.removeTime', { time: each })} onClick={() => onChange({ times: times.toSpliced(index, 1) })} />
                )}
              </span>
            ))}
            <Button variant="ghost" size="sm" className="px-2" onClick={() => onChange({ times: [...times, '17:00'] })}><Icon name="add" />{t('sessions.scheduledTasks.editor.addTime')}</Button>
          </>
        )}
        <Select value={timezone} onValueChange={(zone) => onChange({ timezone: zone })}>
          <SelectTrigger aria-label={t('sessions.scheduledTasks.editor.timezone.label')} className="ms-auto max-w-52"><SelectValue>{timezone}</SelectValue></SelectTrigger>
          <SelectContent>{zones.map((zone) => <SelectItem key={zone} value={zone}>{zone}</SelectItem>)}</SelectContent>
        </Select>
      </div>
    </>
  )
}

const mostTargets = 200
const newSession = 'new'

function TargetField({ project, target, onChange }: { project: ScopeProject; target: string; onChange(sessionId: string): void }) {
  const { t } = useI18n()
  const [sessions] = useState(() => {
    const all = [...useGlobalSessions.getState().entityById.values()].filter((session) => !session.parentID && !session.time.archived)
    return all.toSorted((one, other) => other.time.updated - one.time.updated).slice(0, mostTargets)
  })
  const [eligible, setEligible] = useState<ReadonlySet<string>>(new Set())
  useEffect(() => {
    let isCurrent = true
    const candidates = sessions.map((session) => ({ sessionId: session.id, directory: resolveSessionDirectory(session) ?? '' }))
    resolveEligibleTargets(project.id, candidates).then((found) => isCurrent && setEligible(found), () => {})
    return () => {
      isCurrent = false
    }
  }, [project.id, sessions])
  const titleOf = (id: string) => sessions.find((session) => session.id === id)?.title.trim() || t('commandPalette.session.untitled')
  const offered = sessions.filter(({ id }) => eligible.has(id) || id === target)
  const label = t('sessions.scheduledTasks.editor.target')
  return (
    <div className="flex items-center justify-between gap-4">
      <span>{label}</span>
      <Select value={target || newSession} onValueChange={(id) => onChange(id === newSession ? '' : id)}>
        <SelectTrigger aria-label={label} className="max-w-72"><SelectValue>{target ? titleOf(target) : t('sessions.scheduledTasks.editor.target.new')}</SelectValue></SelectTrigger>
        <SelectContent>
          <SelectItem value={newSession}>{t('sessions.scheduledTasks.editor.target.new')}</SelectItem>
          {offered.map(({ id }) => <SelectItem key={id} value={id}>{titleOf(id)}</SelectItem>)}
        </SelectContent>
      </Select>
    </div>
  )
}
