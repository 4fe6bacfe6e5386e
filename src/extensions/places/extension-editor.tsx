import { useState } from 'react'
import { translateNow } from '../../i18n/translate-now'
import type { FileEditorProps } from '../../kit/files/file-editors'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { toast } from '../../ui/toast'
import { ExtensionFrame } from '../frames/extension-frame'
import { createFileSession } from '../frames/file-session'

type ExtensionEditorProps = FileEditorProps & { guestId: string; editorId: string; label: string }

/** A file in the page of an extension. */
export function ExtensionEditor(props: ExtensionEditorProps) {
  return <EditedFile key={`${props.readOnly} ${props.path}`} {...props} />
}

function EditedFile({ guestId, editorId, label: name, directory, path, file, visible, readOnly, onGiveUp }: ExtensionEditorProps) {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const [session] = useState(() => createFileSession({
    file, path, readOnly,
    onGiveUp() {
      toast.info(translateNow('filesView.fileEditor.unsupported', { name }))
      onGiveUp()
    },
    onFailure(reason) {
      toast.error(translateNow('filesView.fileEditor.snapshotFailed', { name }), { description: reason ?? undefined })
    },
  }))
  return (
    <div className="min-h-0 grow" inert={!visible}>
      <ExtensionFrame guestId={guestId} surface="file" fileEditorId={editorId} task={session} directory={directory} sessionId={sessionId} />
    </div>
  )
}
