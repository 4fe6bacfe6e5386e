import { useEffect, useState } from 'react'
import { onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import { takeDeletionRequest } from './deletions'
import { sidebarDialogRequests, type DeletionRequest } from './dialog-requests'
import { SessionQuestionDialog } from './question-dialog'
import { SessionsDeletion } from './sessions-deletion'
import { WorktreeDeletion } from './worktree-deletion'

/** Answers every view's requests to delete sessions or a worktree. The window has one. */
export function SessionDeletionDialogs() {
  // Each request gets a dialog of its own, with nothing ticked and nothing known of the one before.
  const [{ request, count, isOpen }, setAsked] = useState({ request: null as DeletionRequest | null, count: 0, isOpen: false })
  // A deletion that ends late leaves the dialog of a newer request open.
  const close = () => setAsked((asked) => (asked.count === count ? { ...asked, isOpen: false } : asked))
  useEffect(() => {
    const ask = (next: DeletionRequest) => setAsked((asked) => ({ request: next, count: asked.count + 1, isOpen: true }))
    return sidebarDialogRequests.onDeleteRequest((next) => void takeDeletionRequest(next, ask))
  }, [])
  useEffect(() => onRuntimeEndpointWillChange(() => setAsked((asked) => ({ ...asked, isOpen: false }))), [])

  const Asker = request?.mode === 'worktree' ? WorktreeDeletion : SessionsDeletion
  return (
    <>
      <SessionQuestionDialog />
      {request && <Asker key={count} request={request} isOpen={isOpen} onClose={close} />}
    </>
  )
}
