/*
 * Lets the user name a text and keep it as a plan. A small store outside of React holds the text
 * that waits, so that saveAsPlan can be called from anywhere and the mounted dialog opens by
 * itself. The dialog finds the project of the directory, and the form splits the text, creates the
 * plan and offers to open it. Whether a save is running is state of the dialog, because it decides
 * if the dialog may be closed.
 */
import { useId, useState } from 'react'
import { create } from 'zustand'
import { longestPlanTitle } from '../../contract/project-context'
import { useI18n } from '../../i18n/i18n-provider'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import { useScopeProject } from '../../sessions/projects/use-scope-project'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { openInSight } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Input } from '../../ui/input'
import { isImeComposing } from '../../ui/ime-composing'
import { toast } from '../../ui/toast'
import { useLastShown } from '../../ui/use-last-shown'
import { LiveProjectContext } from '../context/project-context-store'
import { splitPlanText } from './plan-text'

type PlanToSave = { text: string; directory: string }

/**
 * Null means closed. There is one slot, so a second call of saveAsPlan replaces the first text.
 */
const usePlanToSave = create<{ plan: PlanToSave | null }>()(() => ({ plan: null }))

/** Asks for a title, and keeps the text with the plans of the session's project. */
export function saveAsPlan(text: string, sessionId: string): void {
  // A session without a known directory falls back to that of the chat; with neither, no dialog
  // opens.
  const directory = getDirectoryForSession(sessionId) ?? getChatDirectory()
  if (directory) usePlanToSave.setState({ plan: { text, directory } })
}

/**
 * Has no check of its own for a running save. The dialog makes that check before it calls this,
 * while `save` calls it directly when the plan exists.
 */
const close = () => usePlanToSave.setState({ plan: null })

export function SavePlanDialog() {
  const { t } = useI18n()
  const plan = usePlanToSave((state) => state.plan)
  // The contents are drawn from this and not from `plan`, which turns null as soon as the dialog
  // is to close.
  const shown = useLastShown(plan)
  const project = useScopeProject(shown?.directory)
  // Kept above the form, since Escape or a click outside must not close the dialog while a save
  // runs.
  const [isSaving, setSaving] = useState(false)
  return (
    <Dialog open={plan !== null} onOpenChange={(isOpen) => !isOpen && !isSaving && close()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('saveProjectPlanDialog.title')}</DialogTitle>
          <DialogDescription>{t('saveProjectPlanDialog.description')}</DialogDescription>
        </DialogHeader>
        {!project && <p>{t('rightSidebar.contextNotesTodo.noProjectHint')}</p>}
        {shown && project && <SavePlanForm plan={shown} project={project} isSaving={isSaving} onSaving={setSaving} />}
      </DialogContent>
    </Dialog>
  )
}

type SavePlanFormProps = { plan: PlanToSave; project: ScopeProject; isSaving: boolean; onSaving(isSaving: boolean): void }

function SavePlanForm({ plan: { text, directory }, project, isSaving, onSaving }: SavePlanFormProps) {
  const { t } = useI18n()
  const id = useId()
  // The project and server that it was opened for: the user may go elsewhere while it is saved.
  const [context] = useState(() => new LiveProjectContext(project.id))
  // Split once, when the form mounts. "## Cache\nStep one" fills the title field with "Cache" and
  // leaves "Step one" as the body, so the heading isn't stored in the body as well.
  const [plan] = useState(() => splitPlanText(text))
  const [title, setTitle] = useState(plan.title)
  const canSave = title.trim() !== '' && !isSaving
  const save = async () => {
    // Enter in the title field calls this without passing the disabled button, so an empty title
    // or a second save has to be stopped here.
    if (!canSave) return
    onSaving(true)
    try {
      const planId = await context.createPlan(title.trim(), plan.body)
      close()
      const open = () => useUIStore.getState().openProjectKnowledgePlan(directory, project.id, planId)
      // The toast offers to open the plan only if a notes surface is there to show it.
      const canOpen = useContextSurfaceViews.getState().surfaces.notes !== undefined
      toast.success(
        t('saveProjectPlanDialog.saved'),
        canOpen ? { action: { label: t('common.open'), onClick: () => openInSight(open) } } : {},
      )
    } catch (error) {
      // The dialog stays open with the title as typed, so saving can be tried again.
      toast.failure(t('saveProjectPlanDialog.failed'), error)
    } finally {
      // Needed after success too: the state belongs to SavePlanDialog, which stays mounted, and
      // would otherwise lock the form for the next plan.
      onSaving(false)
    }
  }
  return (
    <>
      <label className="flex flex-col gap-1.5">
        <span className="text-muted-foreground">{t('saveProjectPlanDialog.field.title')}</span>
        <Input
          value={title}
          maxLength={longestPlanTitle}
          placeholder={t('saveProjectPlanDialog.field.titlePlaceholder')}
          disabled={isSaving}
          onChange={({ target }) => setTitle(target.value)}
          onKeyDown={(event) => {
            // While an input method is composing, Enter confirms the characters and must not save
            // a half-typed title.
            if (event.key === 'Enter' && !isImeComposing(event)) void save()
          }}
        />
      </label>
      <div className="flex min-h-0 flex-col gap-1.5">
        <span id={id} className="text-muted-foreground">
          {t('saveProjectPlanDialog.field.contentPreview')}
        </span>
        <div
          tabIndex={0}
          role="region"
          dir="auto"
          aria-labelledby={id}
          className="max-h-60 overflow-y-auto rounded-md border p-2.5 wrap-anywhere whitespace-pre-wrap -outline-offset-2"
        >
          {plan.body}
        </div>
      </div>
      <DialogFooter>
        <Button size="sm" variant="outline" disabled={isSaving} onClick={close}>
          {t('saveProjectPlanDialog.actions.cancel')}
        </Button>
        <Button size="sm" disabled={!canSave} onClick={() => void save()}>
          {t(isSaving ? 'saveProjectPlanDialog.actions.saving' : 'saveProjectPlanDialog.actions.save')}
        </Button>
      </DialogFooter>
    </>
  )
}
