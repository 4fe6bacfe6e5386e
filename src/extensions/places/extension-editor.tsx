/*
 * Shows a file in the frame of an extension and ties it to the file panel around it. Text reaches
 * the frame as an editable form of the opened file; anything else goes through a binary draft,
 * whose unsaved bytes are announced in a notice below the frame. One file session stands between
 * both sides: the frame gets it as its task, and the caller holds it through onWork until the
 * editor unmounts.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useI18n } from '../../i18n/i18n-provider'
import { translateNow } from '../../i18n/translate-now'
import type { FileEditorProps } from '../../kit/files/file-editors'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { ConfirmingButton } from '../../ui/dialogs/confirming-button'
import { PanelNotice } from '../../ui/panel-notice'
import { toast } from '../../ui/toast'
import { type BinaryDraft, createBinaryDraft } from '../files/binary-draft'
import { asEditable, createFileSession } from '../files/file-session'
import { ExtensionFrame } from '../frames/extension-frame'

type ExtensionEditorProps = FileEditorProps & { guestId: string; editorId: string; label: string }

/** A file in the page of an extension. */
export function ExtensionEditor(props: ExtensionEditorProps) {
  const isText = useStore(props.file.store, ({ status }) => status === 'text')
  // The draft and the session below are made once, in useState initializers. A new path, kind of
  // content or read-only state therefore needs a new key, or the editor would go on with the old
  // ones.
  return <EditedFile key={`${props.readOnly} ${isText} ${props.path}`} isText={isText} {...props} />
}

function EditedFile({
  guestId,
  editorId,
  label: name,
  directory,
  path,
  file,
  visible,
  readOnly,
  onGiveUp,
  onWork,
  isText,
}: ExtensionEditorProps & { isText: boolean }) {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const [draft] = useState(() => (isText ? null : createBinaryDraft(directory, path, file)))
  // The arrow passes on what open returns, so React takes it as the cleanup of this effect.
  useEffect(() => draft?.open(), [draft])
  const [session] = useState(() =>
    createFileSession({
      file: draft ?? asEditable(file),
      path,
      readOnly,
      // The inner onGiveUp is the prop: a method of an object literal is no name in its own body.
      // The message comes first, since the caller may take this editor away.
      onGiveUp() {
        toast.info(translateNow('filesView.fileEditor.unsupported', { name }))
        onGiveUp()
      },
      onFailure(reason) {
        toast.error(translateNow('filesView.fileEditor.snapshotFailed', { name }), { description: reason ?? undefined })
      },
    }),
  )
  useEffect(() => {
    // The caller must not keep a session whose page is gone, so the cleanup takes it back with
    // null.
    onWork(session)
    return () => onWork(null)
  }, [session, onWork])
  // The window gets the keyboard back from the page.
  useEffect(() => {
    // Handed over without its object, leave must work without `this`. Removing it needs the very
    // same function.
    window.addEventListener('focus', session.leave)
    return () => window.removeEventListener('focus', session.leave)
  }, [session])
  // A hidden editor stays mounted and is only inert, so the page keeps its state but takes no
  // clicks or focus.
  return (
    <>
      <div className="min-h-0 grow" inert={!visible}>
        <ExtensionFrame
          guestId={guestId}
          surface="file"
          fileEditorId={editorId}
          task={session}
          directory={directory}
          sessionId={sessionId}
        />
      </div>
      {/* It comes with the first change: a drawing must not move under the pen. */}
      {draft && <UnsavedBytes draft={draft} />}
    </>
  )
}

/** Text has its own way to say this. */
function UnsavedBytes({ draft }: { draft: BinaryDraft }) {
  const { t } = useI18n()
  const { bytes, isUnsaved, obstacle, message } = useStore(draft.store)
  // With a message and no bytes there is nothing to save or discard, so this notice has no
  // buttons.
  if (!bytes && message)
    return (
      <PanelNotice role="alert" side="bottom" tone="failure">
        {message}
      </PanelNotice>
    )
  if (!isUnsaved) return null
  const discard = () => {
    // Discarding gives back the function that undoes it, which the toast offers as its action.
    const restore = draft.discard()
    toast.message(t('filesView.fileEditor.discarded'), { action: { label: t('filesView.toast.undo'), onClick: restore } })
  }
  // The same two actions serve both cases. With 'changed', discarding means loading from disk, and
  // saving means overwriting what is there; in any other state the save runs with overwrite false.
  const isChanged = obstacle === 'changed'
  const actions = (
    <>
      <ConfirmingButton question={obstacle} variant="outline" size="xs" onClick={discard}>
        {t(isChanged ? 'filesView.notice.loadFromDisk' : 'filesView.fileEditor.discard')}
      </ConfirmingButton>
      <ConfirmingButton question={obstacle} variant="outline" size="xs" onClick={() => void draft.save({ overwrite: isChanged })}>
        {t(isChanged ? 'filesView.notice.keepMine' : 'filesView.actions.save')}
      </ConfirmingButton>
    </>
  )
  return (
    <PanelNotice role={obstacle ? 'alert' : 'status'} side="bottom" tone={obstacle ? 'warning' : 'information'} actions={actions}>
      {t(isChanged ? 'filesView.notice.changed' : 'filesView.fileEditor.unsaved')}
      {obstacle === 'failed' && <span className="text-muted-foreground"> {message}</span>}
    </PanelNotice>
  )
}
