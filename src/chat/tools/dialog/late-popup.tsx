import { useUIStore } from '../../../shell/ui-store'
import { LateDialog } from '../../../ui/late-view'
import type { ToolOutputPopup } from '../popup'

const loadDialog = () => import('./tool-output-dialog').then((module) => module.ToolOutputDialog)

type LatePopupProps = { popup: ToolOutputPopup; onChange(popup: ToolOutputPopup | null): void }

/** The dialog that shows something of the chat large, fetched when it is first opened. */
export function LatePopup({ popup, onChange }: LatePopupProps) {
  const isMobile = useUIStore((state) => state.isMobile)
  const onOpenChange = (open: boolean) => onChange({ ...popup, open })
  return <LateDialog load={loadDialog} props={{ popup, isMobile, onOpenChange }} onFailure={() => onChange(null)} />
}
