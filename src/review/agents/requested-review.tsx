import { create } from 'zustand'
import { LateDialog } from '../../ui/late-view'

const loadDialog = () => import('./review-dialog').then((module) => module.ReviewFlowDialog)

/** The session whose review was asked for by a command. `isOpen`: the dialog is still to fade out when it isn't. */
const useRequestedReview = create<{ sessionId: string | null; isOpen: boolean }>()(() => ({ sessionId: null, isOpen: false }))

export const requestReview = (sessionId: string) => useRequestedReview.setState({ sessionId, isOpen: true })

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
