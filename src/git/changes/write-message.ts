import type { ChangedFile, GitStatus } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'
import { pathBaseName } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { getFocusedAtPress, isFingerAtWork, isPointerAtWork } from '../../ui/finger-at-work'
import { toast } from '../../ui/toast'
import { changeCommitWork, commitKey, getCommitWork } from './commit-store'
import { generateCommitMessage } from './generate-message'
import { settleIndexMoves } from './index-queue'

type FilesToCommit = { files: readonly ChangedFile[]; areStaged: boolean }

/**
 * Types a text in place of the one in the field, so that Undo brings that back: a value that is merely set is unknown to the browser,
 * and Undo and Redo would put old words behind it. Not while somebody is at work elsewhere, as the field needs the focus for it.
 */
export function typeInstead(field: HTMLTextAreaElement | null, text: string): void {
  const { activeElement: focused, body } = document
  const isElsewhere = focused !== body && !field?.closest('section')?.contains(focused)
  if (!field || isElsewhere || isFingerAtWork() || getSelection()?.isCollapsed === false) return
  field.focus({ preventScroll: true })
  if (document.activeElement !== field) return
  field.select()
  document.execCommand('insertText', false, text)
  if (focused !== field) field.blur()
}

/** Fills the field of the message. Who goes on typing meanwhile keeps their text. */
export async function writeCommitMessage(
  directory: string,
  { commit: after, current: branch, behind }: GitStatus,
  { files, areStaged }: FilesToCommit,
  field: HTMLTextAreaElement | null,
): Promise<void> {
  const runtime = captureRuntime()
  const key = commitKey(directory)
  const { message, running } = getCommitWork(key)
  if (running) return
  changeCommitWork(key, { running: 'generate' })
  try {
    await settleIndexMoves(directory)
    runtime.assertCurrent()
    const { subject, highlights } = await generateCommitMessage(directory, files, areStaged)
    const isUntouched = getCommitWork(key).message === message
    // The field may be another server's by now.
    if (isUntouched && runtime.isCurrent()) typeInstead(field, subject)
    changeCommitWork(key, {
      running: null,
      highlights,
      ...(isUntouched && { message: subject, written: { message: subject, after, branch, behind } }),
    })
    if (!isUntouched) toast.info(translateNow('gitView.commit.generateKept'), { description: subject, duration: Infinity })
    else {
      offerReplacedMessage(message, () => {
        // Whoever was writing here goes on here, and not on the button of the notice.
        if (field && isPointerAtWork() && getFocusedAtPress() === field) field.focus()
        if (runtime.isCurrent()) typeInstead(field, message)
        changeCommitWork(key, { message })
      })
    }
  } catch (error) {
    changeCommitWork(key, { running: null })
    // By now another project may be shown.
    toast.failure(translateNow('gitView.commit.generateFailedIn', { folder: pathBaseName(directory) }), error)
  }
}

/** What somebody has written themselves comes back, should they want it. */
export function offerReplacedMessage(replaced: string, putBack: () => void): void {
  if (!replaced.trim()) return
  toast.info(translateNow('gitView.commit.generateReplaced'), {
    action: { label: translateNow('gitView.commit.generateUndo'), onClick: putBack },
  })
}
