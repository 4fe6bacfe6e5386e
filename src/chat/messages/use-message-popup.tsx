/*
 * Keeps the last popup request of a row in state and hands back a function that sets it, plus the
 * dialog element to render. The dialog's code is loaded when a first request is accepted.
 */
import { lazy, type ReactNode, Suspense, useCallback, useEffect, useState } from 'react'
import { useUIStore } from '../../shell/ui-store'
import type { ShowToolPopup, ToolOutputPopup } from '../tools/popup'

const ToolOutputDialog = lazy(() => import('../tools/dialog/tool-output-dialog'))

/** Shows images, diagrams and attached texts of one row large. The output of tools opens in their cards. */
export function useMessagePopup(): { showPopup: ShowToolPopup; dialog: ReactNode } {
  const [popup, setPopup] = useState<ToolOutputPopup | null>(null)
  const isMobile = useUIStore((state) => state.isMobile)
  const isOpen = popup?.open === true
  useEffect(() => {
    // The cleanup runs on closing and on unmounting, so the shared flag does not stay set when the
    // row goes away.
    if (!isOpen) return undefined
    useUIStore.getState().setImagePreviewOpen(true)
    return () => useUIStore.getState().setImagePreviewOpen(false)
  }, [isOpen])

  const showPopup = useCallback<ShowToolPopup>((request) => {
    if (request.image || request.mermaid || !request.metadata?.tool) setPopup(request)
  }, [])
  const dialog = popup && (
    <Suspense>
      <ToolOutputDialog popup={popup} isMobile={isMobile} onOpenChange={(open: boolean) => setPopup({ ...popup, open })} />
    </Suspense>
  )
  return { showPopup, dialog }
}
