import { registerContextFilesRoom } from '../../shell/context-panel/context-panel-rooms'
import { useUIStore } from '../../shell/ui-store'
import { createQuestion } from '../../ui/dialogs/question'
import { useFilesViewTabsStore } from './tabs/files-view-tabs-store'
import { dropFileDraft, getFileDraft } from './file-drafts'
import { saveFileDraft, type SaveOutcome } from './save-draft'

// What becomes of unsaved text when its file is closed.

type UnsavedFile = {
  path: string
  /** What came of saving it; null: nobody has tried. */
  outcome: Exclude<SaveOutcome, { status: 'saved' | 'unchanged' }> | null
}

export const unsavedFileQuestion = createQuestion<UnsavedFile, 'save' | 'discard' | 'keep-open'>('keep-open')

/** Saving these starts work for the agent, so half a sentence must not be saved unasked. */
export function isSavedByCommandOnly(path: string): boolean {
  return /(?:^|\/)\.agents\/loops\/[^/]+\.md$/i.test(path)
}

/** Saves the text, or lets the user decide. Answers whether the file may close. */
async function settleUnsavedFile(directory: string, path: string): Promise<boolean> {
  let outcome: SaveOutcome | null = null
  if (useUIStore.getState().autoSaveEnabled && !isSavedByCommandOnly(path)) outcome = await saveFileDraft(directory, path)
  while (getFileDraft(path)) {
    const failed = outcome?.status === 'saved' || outcome?.status === 'unchanged' ? null : outcome
    const decision = await unsavedFileQuestion.ask({ path, outcome: failed })
    if (decision === 'keep-open') return false
    if (decision === 'discard') dropFileDraft(path)
    else outcome = await saveFileDraft(directory, path, { overwrite: failed?.status === 'changed' || failed?.status === 'missing' })
  }
  return true
}

registerContextFilesRoom({
  hasUnsavedText: (_directory, path) => getFileDraft(path) !== undefined,
  async settleUnsavedText(directory, paths) {
    for (const path of paths) if (!(await settleUnsavedFile(directory, path))) return false
    return true
  },
  forgetFiles(directory, paths) {
    for (const path of paths) useFilesViewTabsStore.getState().removeOpenPath(directory, path)
  },
})
