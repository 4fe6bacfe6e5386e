import { createContext, type ReactNode, useContext, useState } from 'react'
import type { ShowToolPopup, ToolOutputPopup } from '../popup'
import { LatePopup } from './late-popup'

const ShowPopupContext = createContext<ShowToolPopup | undefined>(undefined)

/** Missing outside of a chat. */
export function useShowPopup(): ShowToolPopup | undefined {
  return useContext(ShowPopupContext)
}

/**
 * The one dialog in which a chat shows images, diagrams and texts large. It is not the message's own, because messages leave
 * the page while the agent works on, and the dialog would close under its reader.
 */
export function PopupProvider({ children }: { children: ReactNode }) {
  const [popup, setPopup] = useState<ToolOutputPopup | null>(null)
  return (
    <ShowPopupContext value={setPopup}>
      {children}
      {popup && <LatePopup popup={popup} onChange={setPopup} />}
    </ShowPopupContext>
  )
}
