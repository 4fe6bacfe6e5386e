/*
 * Draws the toolbar button for a review and, once it has been pressed, the dialog that starts one.
 * The button is disabled while the session on screen has a running review, since a new run would
 * replace it in the store.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { LateDialog } from '../../ui/late-view'
import { NamedToolButton } from '../named-tool-button'
import type { ToolbarButtonProps } from '../toolbar-buttons'
import { useAutoReviewStore } from './auto-review-store'

/**
 * Imported on demand, so the dialog's code isn't loaded along with the toolbar.
 */
const loadDialog = () => import('./review-dialog').then((module) => module.ReviewFlowDialog)

/** Has a second agent review what the chat on screen has done. Beside other changes it would seem to be about those. */
export function ReviewButton({ folder, isElsewhere, hasRoom }: ToolbarButtonProps) {
  const { t } = useI18n()
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const isRunning = useAutoReviewStore(({ runsByOriginalSessionID: runs }) => runs[sessionId ?? '']?.status === 'running')
  // Null: not mounted, because it was never opened or failed to load. False: closed but still
  // mounted, so that it can fade out.
  const [isOpen, setOpen] = useState<boolean | null>(null)
  // An open dialog survives a change to `isElsewhere`; otherwise it would vanish under the user's
  // hands.
  if (!sessionId || !folder || (isElsewhere && !isOpen)) return null
  return (
    <>
      <NamedToolButton
        icon="search-eye"
        name={t('diffView.reviewDialog.name')}
        label={t(isRunning ? 'diffView.reviewDialog.running' : 'diffView.reviewDialog.open')}
        hasRoom={hasRoom}
        disabled={isRunning}
        onClick={() => setOpen(true)}
      />
      {isOpen !== null && (
        <LateDialog
          load={loadDialog}
          props={{ open: isOpen, onOpenChange: setOpen, sessionId, projectDirectory: folder }}
          isOpen={isOpen}
          onFailure={() => setOpen(null)}
        />
      )}
    </>
  )
}
