import { create } from 'zustand'
import { translateNow } from '../../i18n/translate-now'
import { openInSight } from '../../shell/show-chat'
import { LateDialog } from '../../ui/late-view'
import { toast } from '../../ui/toast'
import { useAutoReviewStore } from './auto-review-store'
import { openReviewSide } from './open-review-side'

const loadDialog = () => import('./review-dialog').then((module) => module.ReviewFlowDialog)

/** The session whose review was asked for by a command. `isOpen`: the dialog is still to fade out when it isn't. */
const useRequestedReview = create<{ sessionId: string | null; isOpen: boolean }>()(() => ({ sessionId: null, isOpen: false }))

/** A session has one review at a time: another one would take the place of that silently. */
export function requestReview(sessionId: string): void {
  const run = useAutoReviewStore.getState().runsByOriginalSessionID[sessionId]
  if (run?.status !== 'running') return useRequestedReview.setState({ sessionId, isOpen: true })
  const open = { label: translateNow('chat.autoReview.actions.open'), onClick: () => openInSight(() => openReviewSide(run, 'review')) }
  toast.info(translateNow('chat.autoReview.alreadyRunning'), run.reviewSessionID ? { action: open } : undefined)
}

export function RequestedReviewDialog({ sessionId, directory }: { sessionId: string; directory: string }) {
  const { sessionId: wantedId, isOpen } = useRequestedReview()
  if (wantedId !== sessionId) return null
  const close = () => useRequestedReview.setState({ isOpen: false })
  return (
    <LateDialog
      load={loadDialog}
      props={{ open: isOpen, onOpenChange: close, sessionId, projectDirectory: directory }}
      isOpen={isOpen}
      onFailure={close}
    />
  )
}
