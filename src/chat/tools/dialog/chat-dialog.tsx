import { createContext, type ReactNode, useCallback, useContext, useState } from 'react'
import { LateDialog, type LoadView } from '../../../ui/late-view'

export type ChatDialogProps = { open: boolean; onOpenChange(open: boolean): void }

/** Opens a dialog, which is fetched for that. Its `props` stay as they are now. */
type OpenChatDialog = <Props extends object>(load: LoadView<Props & ChatDialogProps>, props: Props) => void

type OpenedDialog = { load: LoadView<ChatDialogProps>; props: object; isOpen: boolean; opening: number }

const OpenChatDialogContext = createContext<OpenChatDialog>(() => {})

export function useOpenChatDialog(): OpenChatDialog {
  return useContext(OpenChatDialogContext)
}

/**
 * Draws the dialogs that messages open. They are not the messages' own, because these leave the page while the agent works on, and
 * a dialog would close under its reader.
 */
export function ChatDialogProvider({ children }: { children: ReactNode }) {
  const [dialog, setDialog] = useState<OpenedDialog | null>(null)
  const open = useCallback<OpenChatDialog>((load, props) => {
    setDialog((last) => ({ load: load as unknown as OpenedDialog['load'], props, isOpen: true, opening: (last?.opening ?? 0) + 1 }))
  }, [])
  const onOpenChange = (isOpen: boolean) => setDialog((current) => current && { ...current, isOpen })
  return (
    <OpenChatDialogContext value={open}>
      {children}
      {dialog && (
        <LateDialog
          key={dialog.opening}
          load={dialog.load}
          props={{ ...dialog.props, open: dialog.isOpen, onOpenChange }}
          isOpen={dialog.isOpen}
          onFailure={() => setDialog(null)}
        />
      )}
    </OpenChatDialogContext>
  )
}
