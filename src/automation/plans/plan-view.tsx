/*
 * Reads one plan for as long as its panel is visible, and shows it as rendered markdown or in an
 * editor. The outer view watches the project, holds the last good read and the last failure, and
 * decides between the plan, a placeholder and a retry. The inner view lays a kept text over what
 * was read, so typing, saving and deletion elsewhere all meet in one store. Handing the plan to an
 * agent first flushes that store, then builds the prompts from the text it holds and starts a
 * session that is linked to the plan afterwards.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import { longestPlan, type PlanText } from '../../contract/project-context'
import { useI18n } from '../../i18n/i18n-provider'
import { relativePath } from '../../lib/paths'
import { MarkdownContent } from '../../markdown/markdown-content'
import { PassageComments } from '../../review/comments/file-content-comment-overlay'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useChatsRoot } from '../../sessions/chat-scope'
import { explainFailure } from '../../sessions/describe-failure'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { askForFocus, useFocusWhenAsked } from '../../shell/awaited-focus'
import type { SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { lateView } from '../../ui/late-view'
import { LoadFailure } from '../../ui/load-failure'
import { PanelToolbar } from '../../ui/panel-toolbar'
import { Placeholder } from '../../ui/placeholder'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { toast } from '../../ui/toast'
import { stopReading, useReadingStore } from '../../voice/reading/reading-store'
import { toggleReading } from '../../voice/reading/toggle-reading'
import { useKeptText } from '../context/kept-text'
import { type FormerText, isGone, projectContextOf } from '../context/project-context-store'
import { watchProjectContext } from '../context/watch-project-context'
import { usualBudget } from '../../kit/pickers/goal-offer'
import { KeptTextNotice } from '../notes/kept-text-notice'
import { openNotes } from '../notes/open-notes'
import { placeOfWork, startAgentWork } from '../work/start-agent-work'
import { StartDialog, type StartRequest } from '../work/start-dialog'
import { useCanMakeWorktree } from '../work/use-can-make-worktree'
import { describePlanGoal, type PlanAction, writePlanPrompt } from './plan-instructions'
import { PlanProgress } from './plan-progress'
import { splitPlanText } from './plan-text'

/**
 * A dynamic import keeps the editor's code out of this module's own static imports, as reading a
 * plan does not need it.
 */
const MarkdownEditor = lateView(() => import('./markdown-editor').then((module) => module.MarkdownEditor))

type PlanViewProps = SurfacePlace & { /** The project's id. */ projectRef: string; planId: string }

/** One plan, to be read, written and handed to an agent. */
export function PlanView({ projectRef, planId, directory, tab, visible }: PlanViewProps) {
  const { t } = useI18n()
  const path = useProjectsStore(({ projects }) => projects.find(({ id }) => id === projectRef)?.path)
  const chatsRoot = useChatsRoot()
  // The chats are not looked up among the projects: their path is the chats root.
  const projectPath = projectRef === chatsProjectId ? chatsRoot : path
  const [found, setFound] = useState<PlanText | null>(null)
  const [failure, setFailure] = useState<unknown>(null)
  // Only the change of this number counts. It is a dependency of the effect below, so raising it
  // stops the old watch and starts a new one.
  const [tries, setTries] = useState(0)
  useEffect(() => {
    // A hidden panel watches nothing. When it is shown again the effect runs anew, and until then
    // `found` keeps the last text that was read.
    if (!visible) return undefined
    // Belongs to one run of the effect. Cleanup clears it, so a read that ends after the plan was
    // switched or hidden can't put its old result into the state.
    let isCurrent = true
    const stop = watchProjectContext(projectRef, async () => {
      try {
        const read = await projectContextOf(projectRef).readPlan(planId)
        if (!isCurrent) return
        setFound(read)
        setFailure(null)
      } catch (error) {
        // `found` stays as it is, so a plan that is already open survives a failed read along with
        // what was typed into it.
        if (isCurrent) setFailure(error)
      }
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [projectRef, planId, visible, tries])

  const title = found?.plan.title
  // As an effect event it sees the latest tab and directory, while the effect below runs only when
  // the title changes. The comparison spares the store a call when the tab has the right name
  // already.
  const nameTab = useEffectEvent((label: string) => {
    if (label !== tab.label)
      useUIStore.getState().openContextPanelTab(directory, { mode: 'notes', dedupeKey: tab.dedupeKey, label }, { reveal: false })
  })
  useEffect(() => {
    if (title) nameTab(title)
  }, [title])

  // After a failed read there may be no text to write in, so a request for focus is met with an
  // empty callback.
  useFocusWhenAsked('open-note', visible && failure !== null, () => {})

  // Comes before the checks of the failure: a plan that is deleted while open stays on screen with
  // its text and is only told that it is gone. The placeholder below is for one that was never
  // read, or whose project has no path.
  if (found && projectPath) {
    return (
      <OpenPlan
        project={{ id: projectRef, path: projectPath }}
        directory={directory}
        found={found}
        isGone={isGone(failure)}
        isVisible={visible}
      />
    )
  }
  if (isGone(failure) || !projectPath)
    return (
      <Placeholder icon="survey" title={t('rightSidebar.plan.gone')}>
        {t('rightSidebar.plan.goneHint')}
      </Placeholder>
    )
  // Neither a text nor a failure means that the first read is still under way.
  if (failure === null) return <Placeholder isBusy />
  // Only a successful read clears the failure, so this stays in view while another try runs.
  return (
    <LoadFailure title={t('rightSidebar.plan.loadFailed')} onTryAgain={() => setTries(tries + 1)}>
      {explainFailure(failure)}
    </LoadFailure>
  )
}

type OpenPlanProps = { project: ScopeProject; directory: string; found: PlanText; isGone: boolean; isVisible: boolean }

/**
 * Shows a plan that has been read. `raw` and `version` are what the server has, `state.text` is
 * what the user sees and may have typed since; everything on screen and everything sent to an
 * agent goes by the latter.
 */
function OpenPlan({ project, directory, found: { plan, raw, version, path }, isGone: isDeleted, isVisible }: OpenPlanProps) {
  const { t } = useI18n()
  const context = projectContextOf(project.id)
  // Made once per mount, so that useKeptText gets the same object at each render and not a new one
  // for each typed letter.
  const [place] = useState(() => ({
    key: `plan:${project.id}:${plan.id}`,
    // Counts UTF-16 units, as `length` does, so an emoji usually counts as two or more.
    measure: ({ length: count }: string) => ({ count, longest: longestPlan }),
    async save(text: string, former: FormerText, isLeaving: boolean) {
      const saved = await context.savePlan(plan.id, text, former, isLeaving)
      // Hands back the text and version that the save answered with, not the text that was sent.
      return { text: saved.raw, version: saved.version }
    },
  }))
  const { kept, ...state } = useKeptText(place, { text: raw, version })
  // Runs in both directions: a later read that succeeds clears the failure above, and the kept
  // text then learns that the plan is back.
  useEffect(() => {
    if (isDeleted) kept.noteGone()
    else kept.noteBack()
  }, [kept, isDeleted])
  // Matters only at the first render, as the initial value of `isEditing`. A plan that is just "#
  // Move the cache" has the title taken off and an empty body, so it opens in the editor; later
  // changes of `raw` don't switch the mode.
  const { body } = splitPlanText(raw)
  // Somebody who has just named a plan wants to write it.
  const [isEditing, setEditing] = useState(body === '')
  // The rendered text takes no typing, so a request for focus is met with an empty callback here
  // too. The editor has its own use of the same hook.
  useFocusWhenAsked('open-note', isVisible && !isEditing, () => {})
  const toggleEditing = () => {
    // Asked only on the way into the editor, whose view does not exist yet; useTextFocus acts on
    // it once the view is ready.
    if (!isEditing) askForFocus('open-note')
    setEditing(!isEditing)
  }
  // State rather than a ref, because the element exists only after the first commit, and
  // PassageComments needs another render to receive it.
  const [reading, setReading] = useState<HTMLElement | null>(null)
  const [request, setRequest] = useState<StartRequest | null>(null)
  const workplace = placeOfWork(project, directory)
  const canMakeWorktree = useCanMakeWorktree(workplace)

  // Starts nothing yet: it fills the request that StartDialog shows, and `start` runs when the
  // dialog calls it. Only implementing can be given a goal, as improving a plan has no end to
  // check.
  const begin = (action: PlanAction, isInWorktree: boolean) =>
    setRequest({
      isInWorktree,
      directory: workplace.path,
      subject: plan.title,
      offersGoal: action === 'implement',
      async start(choice, isGoal) {
        try {
          // The agent reads what the server has.
          if (!(await kept.flush())) return void toast.error(t('rightSidebar.plan.unsaved'))
          // Read from the store after the flush, since the `state` of this render may be older
          // than what has just been saved.
          const { text } = kept.store.getState()
          const { title } = splitPlanText(text)
          // The text's own title wins, so a heading changed a moment ago counts already. Without a
          // heading that is its summarized first line; the stored title steps in only when the
          // split yields an empty one.
          const facts = { title: title || plan.title, text, path }
          // Compared by identity: only if placeOfWork returned the very `project` object does the
          // work count as being in the project. Otherwise, or in a new worktree, a plan with a
          // path is sent along in full, as its file may be missing there.
          const texts = await writePlanPrompt(action, facts, isInWorktree || workplace !== project)
          // The goal names the plan by its title and path instead of carrying its text, and the
          // two ids tie it to the plan.
          const goal = isGoal
            ? { objective: describePlanGoal(facts), tokenBudget: usualBudget(), plan: { projectId: project.id, planId: plan.id } }
            : undefined
          const sessionId = await startAgentWork({
            project: workplace,
            choice,
            isInWorktree,
            ...texts,
            goal,
            notice: t('rightSidebar.contextNotesTodo.toast.sentToNewSession'),
          })
          // The agent is at work, whatever becomes of this.
          if (sessionId)
            context.linkPlanSession(plan.id, sessionId).catch((error: unknown) => console.warn('A plan lost its session.', error))
        } catch (error) {
          toast.failure(t('rightSidebar.contextNotesTodo.toast.sendTodoFailed'), error)
        }
      },
    })
  const saveAsNew = async (text: string) => {
    // A first line that is a heading becomes the new plan's title and leaves the body. Otherwise
    // the whole text is the body and the current title is used again.
    const { title, body: rest } = splitPlanText(text, plan.title)
    try {
      const id = await context.createPlan(title, rest)
      // Must follow the creation: if that throws, the kept text is still there and can be saved
      // another time.
      kept.giveUp()
      useUIStore.getState().openProjectKnowledgePlan(directory, project.id, id)
    } catch (error) {
      toast.failure(t('rightSidebar.contextNotesTodo.toast.createPlanFailed'), error)
    }
  }

  return (
    <section aria-label={t('rightSidebar.plan.label')} className="flex h-full min-h-0 flex-col">
      <PanelToolbar>
        <IconButton icon="arrow-left-s" label={t('rightSidebar.plan.all')} onClick={() => openNotes('plans', directory)} />
        <PlanProgress progress={plan.progress} />
        <span className="grow" />
        <ReadAloudButton planKey={place.key} text={state.text} />
        <Button variant="ghost" size="sm" className="px-2" onClick={toggleEditing}>
          {t(isEditing ? 'rightSidebar.plan.read' : 'rightSidebar.plan.edit')}
        </Button>
        <ActionButton
          label={t('rightSidebar.plan.improve')}
          variant="ghost"
          canMakeWorktree={canMakeWorktree}
          onBegin={(isInWorktree) => begin('improve', isInWorktree)}
        />
        <ActionButton
          label={t('rightSidebar.plan.implement')}
          variant="default"
          canMakeWorktree={canMakeWorktree}
          onBegin={(isInWorktree) => begin('implement', isInWorktree)}
        />
      </PanelToolbar>
      {!isEditing && reading && (
        <PassageComments
          container={reading}
          source="plan"
          label={labelOf(plan.title, path && relativePath(path, project.path))}
          content={state.text}
        />
      )}
      {isEditing ? (
        <MarkdownEditor text={state.text} label={t('rightSidebar.plan.label')} isVisible={isVisible} onType={(text) => kept.type(text)} />
      ) : (
        <ScrollableOverlay outerClassName="min-h-0 grow" preventOverscroll>
          <div ref={setReading} className="mx-auto max-w-[46rem] px-5 py-4">
            {state.text.trim() ? <MarkdownContent content={state.text} /> : <Placeholder>{t('rightSidebar.plan.empty')}</Placeholder>}
          </div>
        </ScrollableOverlay>
      )}
      <KeptTextNotice kept={kept} {...state} onSaveAsNew={(text) => void saveAsNew(text)} />
      <StartDialog request={request} onClose={() => setRequest(null)} />
    </section>
  )
}

function ReadAloudButton({ planKey, text }: { planKey: string; text: string }) {
  const { t } = useI18n()
  const hasButton = useConfigStore((state) => state.showMessageTTSButtons)
  // The reading store is shared, so the key tells whether it is this plan that is being read
  // aloud.
  const isReading = useReadingStore(({ reading }) => reading?.key === planKey)
  // Nobody else could end it.
  useEffect(
    () => () => {
      // Asks the store at the time of cleanup, not the value of an earlier render, so a reading of
      // something else that has begun since goes on.
      if (useReadingStore.getState().reading?.key === planKey) stopReading()
    },
    [planKey],
  )
  // Stands after the hooks, which have to run at each render. Returning null doesn't unmount the
  // component, so the cleanup above is still due when the view closes.
  if (!hasButton || !text.trim()) return null
  return (
    <IconButton
      icon={isReading ? 'stop-circle' : 'volume-up'}
      label={t(isReading ? 'chat.messageBody.tts.stopSpeaking' : 'chat.messageBody.tts.readAloud')}
      aria-pressed={isReading}
      onClick={() => toggleReading(planKey, { text })}
    />
  )
}

/** What a comment says it is about. An agent can open the file; of a path only the last part is shown. */
const labelOf = (title: string, path?: string) => path || `Plan: ${title.replaceAll('/', ' ')}`

type ActionButtonProps = { label: string; variant: 'ghost' | 'default'; canMakeWorktree: boolean; onBegin(isInWorktree: boolean): void }

/**
 * Where no worktree can be made there is nothing to choose, and a click begins at once in the
 * current place. Otherwise the same button opens a menu, and the chosen item says where.
 */
function ActionButton({ label, variant, canMakeWorktree, onBegin }: ActionButtonProps) {
  const { t } = useI18n()
  if (!canMakeWorktree)
    return (
      <Button variant={variant} size="sm" className="px-2" onClick={() => onBegin(false)}>
        {label}
      </Button>
    )
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant={variant} size="sm" className="px-2">
          {label}
          <Icon name="arrow-down-s" className="size-3.5" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem onSelect={() => onBegin(false)}>{t('rightSidebar.plan.here')}</DropdownMenuItem>
        <DropdownMenuItem onSelect={() => onBegin(true)}>{t('rightSidebar.plan.inWorktree')}</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
