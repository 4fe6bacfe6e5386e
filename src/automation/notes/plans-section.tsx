/*
 * Draws the plans of a project as a searchable list in which they can be created, imported,
 * opened, pinned, shared and deleted. The rows come from `entry.plans`, less those waiting in
 * `useDeletedEntries` and those whose title doesn't match the query. Changes go through the
 * project's context, and failures end in a toast. Both ways of choosing a file, the desktop dialog
 * and the hidden input, meet in `importPlan`, which checks the text before it creates anything. A
 * deletion hides the row first and reaches the context later, so `remove` and the filter must
 * build the same key.
 */
import { type ChangeEvent, useRef, useState } from 'react'
import { longestPlan, longestPlanTitle, type ProjectPlan } from '../../contract/project-context'
import { useI18n } from '../../i18n/i18n-provider'
import { getRuntimeApis } from '../../runtime/apis'
import { hasDesktopFilePicker, pickDesktopFile } from '../../runtime/desktop-bridge'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'
import { openSessionTarget } from '../../sessions/open-session-target'
import { askForFocus, settleFocus } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import { ScopeChip } from '../../ui/badges'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { IconButton } from '../../ui/icon-button'
import { Placeholder } from '../../ui/placeholder'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { toast } from '../../ui/toast'
import { projectContextOf } from '../context/project-context-store'
import { useSessionPins } from '../context/use-session-pins'
import { PlanProgress } from '../plans/plan-progress'
import { splitPlanText } from '../plans/plan-text'
import { EntryField } from './entry-field'
import { type EntryAction, EntryCard, EntryMenu, PinButton, shownWithEntry } from './entry-parts'
import { handOnFocus } from './hand-on-focus'
import { matchesQuery, type SectionProps } from './section-props'
import { deleteWithUndo, useDeletedEntries } from './undoable-delete'

/**
 * Kind and project are part of the key because the set of deleted entries is shared by all that
 * use `deleteWithUndo`. Plan `7` of project `p1` becomes `plan:p1:7`.
 */
const planKey = (projectId: string, id: string) => `plan:${projectId}:${id}`

export function PlansSection({ project, directory, entry, query }: SectionProps) {
  const { t } = useI18n()
  const context = projectContextOf(project.id)
  const pins = useSessionPins(directory, project.id)
  const deleted = useDeletedEntries()
  // Id of the plan whose move is under way, or null. One value serves the whole list, so a single
  // move runs at a time.
  const [movingId, setMovingId] = useState<string | null>(null)
  // Serves twice: `chooseFile` clicks the input through it, and `create` reads it to learn whether
  // the section is still mounted, since React sets it to null on unmount.
  const fileRef = useRef<HTMLInputElement>(null)
  // The query is held against titles alone, not the text of the plans. When a deletion is undone
  // or has failed, its key leaves `deleted` and the row shows again.
  const plans = entry.plans.filter(({ id, title }) => !deleted.has(planKey(project.id, id)) && matchesQuery(query, title))
  const open = (id: string, label: string) => useUIStore.getState().openProjectKnowledgePlan(directory, project.id, id, { label })

  // Creates an empty plan and opens it. Focus is asked for before the request, so both ways out
  // that don't open the plan have to settle it again, or the request for focus would be left
  // standing.
  const create = async (title: string) => {
    const { projectId } = context
    // Whoever has named a plan writes it, and no name for the next one.
    askForFocus('open-note')
    try {
      const id = await context.createPlan(title, '')
      // Somebody who has gone to another project meanwhile is not to be brought back.
      if (projectContextOf(projectId) === context && fileRef.current) open(id, title)
      else settleFocus('open-note')
    } catch (error) {
      settleFocus('open-note')
      toast.failure(t('rightSidebar.contextNotesTodo.toast.createPlanFailed'), error)
      // The toast tells the user; the rethrow lets the entry field, which called this as `onAdd`,
      // see that nothing was added.
      throw error
    }
  }
  // Disables the import button while the desktop dialog is open, so that a second one can't be
  // started from here.
  const [isChoosing, setChoosing] = useState(false)
  const chooseFile = async () => {
    setChoosing(true)
    // The dialog of the desktop window begins in the project.
    const filters = [
      { name: t('common.pick.textFiles'), extensions: ['md', 'markdown', 'txt'] },
      { name: t('common.pick.allFiles'), extensions: ['*'] },
    ]
    // `finally` enables the button again whether a file was picked, the dialog was cancelled or
    // the call threw.
    const picked = await pickDesktopFile({ title: t('common.pick.file'), defaultPath: project.path, filters }).finally(() =>
      setChoosing(false),
    )
    const readFile = getRuntimeApis()?.files?.readFile
    // Without a picked file there are two cases. Where a desktop picker exists, the user has had
    // their dialog and nothing more happens; elsewhere the hidden file input takes over, and
    // `takeFile` goes on from there.
    if (!picked.success || !readFile) return hasDesktopFilePicker() ? undefined : fileRef.current?.click()
    const { path, outsideFileGrant } = picked
    // Splitting at both kinds of slash copes with Windows and POSIX paths: `C:\work\road.md` and
    // `/work/road.md` both give `road.md`. The unfinished read is handed over as a promise, so
    // that `importPlan` reports its failure too.
    return importPlan(
      path.split(/[\\/]/).at(-1)!,
      readFile(path, { allowOutsideWorkspace: true, outsideFileGrant }).then(({ content }) => content),
    )
  }
  const takeFile = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    // `files` can be null or empty, in which case `file` is undefined and just the reset below
    // runs.
    const [file] = target.files ?? []
    if (file) await importPlan(file.name, file.text())
    // The same file can be chosen again.
    target.value = ''
  }
  // Shared end of both ways to import. It handles its own failures by toast, from reading through
  // to creating, so callers needn't catch those.
  const importPlan = async (fileName: string, reading: Promise<string>) => {
    // The ending is dropped in any case of letters: `Roadmap.MD` gives `Roadmap`. A file called
    // just `.md` leaves no name, and the default title is passed on instead.
    const name = fileName.replace(/\.(md|markdown|txt)$/i, '').trim()
    // `void` makes the handler yield undefined, so a failed read can be told from an empty file,
    // which yields an empty string.
    const text = await reading.catch(
      (error: unknown) => void toast.failure(t('rightSidebar.contextNotesTodo.toast.readPlanFileFailed'), error),
    )
    // Undefined means that the failure has been shown already. Testing for falsiness here would
    // swallow empty files without the message of the next line.
    if (text === undefined) return
    if (!text.trim()) return void toast.error(t('rightSidebar.contextNotesTodo.toast.planFileEmpty'))
    const { title, body } = splitPlanText(text, name || t('rightSidebar.contextNotesTodo.plan.defaultTitle'))
    try {
      // Measures the whole text of the file, title included, in UTF-16 units as `length` counts
      // them. It throws inside the `try` so that the reason arrives in the same toast as a failed
      // creation.
      if (text.length > longestPlan)
        throw new Error(t('rightSidebar.contextNotesTodo.text.tooLong', { count: text.length, longest: longestPlan }))
      await context.createPlan(title, body)
      toast.success(t('rightSidebar.contextNotesTodo.toast.planImported'))
    } catch (error) {
      toast.failure(t('rightSidebar.contextNotesTodo.toast.importPlanFailed'), error)
    }
  }
  // Sharing and unsharing are one action whose direction follows from where the plan is now:
  // `shared` leads to `unshare`, anything else to `share`.
  const move = async ({ id, source }: ProjectPlan) => {
    // The menu is disabled just for the plan being moved. A move chosen on another row meanwhile
    // ends here without effect.
    if (movingId !== null) return
    setMovingId(id)
    // The failure is caught on the promise itself, so the line that clears `movingId` is reached
    // after a failed move as well. Otherwise no plan could be moved any more.
    await context.movePlan(id, source === 'shared' ? 'unshare' : 'share').catch((error: unknown) => {
      toast.failure(t('rightSidebar.contextNotesTodo.toast.movePlanFailed'), error)
    })
    setMovingId(null)
  }
  const remove = ({ id }: ProjectPlan) => {
    // Nothing is deleted yet. `run` is called with false once the time to undo is over, or early
    // with true when the page or the server connection goes away.
    deleteWithUndo({
      key: planKey(project.id, id),
      message: t('rightSidebar.contextNotesTodo.deleted.plan'),
      run: (isLeaving) => context.deletePlan(id, isLeaving),
      onFailure: (error) => toast.failure(t('rightSidebar.contextNotesTodo.toast.deletePlanFailed'), error),
    })
    handOnFocus(id)
  }
  // Built anew for each row when it is drawn, as label, hint and the choice of actions depend on
  // the plan's source and on whether a shared folder is set.
  const actionsFor = (plan: ProjectPlan): EntryAction[] => {
    const isShared = plan.source === 'shared'
    const way = {
      id: 'move',
      label: t(isShared ? 'rightSidebar.contextNotesTodo.plans.menu.makePersonal' : 'rightSidebar.contextNotesTodo.plans.menu.share'),
      hint: t(isShared ? 'rightSidebar.contextNotesTodo.plans.makePersonal' : 'rightSidebar.contextNotesTodo.plans.share'),
      onSelect: () => void move(plan),
    }
    // Without a folder for them nobody can share plans.
    const canMove = isShared || entry.sharedPlansDir !== null
    return [
      ...(canMove ? [way] : []),
      { id: 'delete', label: t('rightSidebar.contextNotesTodo.plans.deletePlan'), isDestructive: true, onSelect: () => remove(plan) },
    ]
  }

  return (
    <ScrollableOverlay outerClassName="min-h-0 grow" disableHorizontal preventOverscroll>
      <div className="flex min-h-full flex-col gap-2 p-3">
        <EntryField
          id={`${project.id}:plan`}
          placeholder={t('rightSidebar.contextNotesTodo.plans.newPlaceholder')}
          addLabel={t('rightSidebar.contextNotesTodo.plans.create')}
          longest={longestPlanTitle}
          entries={entry.isLoaded ? entry.plans.map(({ title }) => title) : null}
          hasDictation={false}
          onAdd={create}
        >
          <IconButton
            icon="upload-2"
            label={t('rightSidebar.contextNotesTodo.plans.importFromFile')}
            disabled={isChoosing}
            onClick={() => void chooseFile()}
          />
        </EntryField>
        <input
          ref={fileRef}
          type="file"
          hidden
          accept=".md,.markdown,.txt,text/markdown,text/plain"
          onChange={(event) => void takeFile(event)}
        />
        {plans.length === 0 && query && (
          <Placeholder className="grow">{t('rightSidebar.contextNotesTodo.search.noResults', { query })}</Placeholder>
        )}
        {plans.length === 0 && !query && entry.isLoaded && (
          <Placeholder icon="survey" title={t('rightSidebar.contextNotesTodo.plans.empty')} className="grow">
            {t('rightSidebar.contextNotesTodo.plans.emptyHint')}
          </Placeholder>
        )}
        {plans.length > 0 && (
          <ul className="flex flex-col gap-2">
            {plans.map((plan) => (
              <EntryCard
                key={plan.id}
                id={plan.id}
                label={plan.title}
                isSelected={false}
                onOpen={() => {
                  // Must come before `open`, as in `create`. Unlike there, focus is not asked for
                  // while `isFingerAtWork()` holds.
                  if (!isFingerAtWork()) askForFocus('open-note')
                  open(plan.id, plan.title)
                }}
                title={<bdi className="truncate">{plan.title}</bdi>}
                controls={
                  <>
                    {plan.session && (
                      <IconButton
                        icon="chat-3"
                        label={t('rightSidebar.contextNotesTodo.plans.session.open')}
                        iconClassName="size-3.5"
                        className={`size-6 pointer-coarse:size-touch ${shownWithEntry}`}
                        onClick={() => void openSessionTarget(plan.session!.sessionId)}
                      />
                    )}
                    <PinButton isPinned={pins.isPinned('plan', plan)} onToggle={() => void pins.toggle('plan', plan)} />
                    <EntryMenu isDisabled={movingId === plan.id} actions={actionsFor(plan)} />
                  </>
                }
                footer={
                  <>
                    <PlanProgress progress={plan.progress} />
                    {plan.source === 'shared' && <ScopeChip>{t('rightSidebar.contextNotesTodo.plans.sharedBadge')}</ScopeChip>}
                    <span>{formatRelativeTimeShort(plan.createdAt)}</span>
                    {pins.isPinned('plan', plan) && (
                      <span className="text-primary">· {t('rightSidebar.contextNotesTodo.pin.attached')}</span>
                    )}
                  </>
                }
              />
            ))}
          </ul>
        )}
      </div>
    </ScrollableOverlay>
  )
}
