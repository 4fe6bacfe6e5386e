import { askForFocus, isFocusAwaited, settleFocus } from '../../shell/awaited-focus'
import { isMessageGoingOn } from '../../shell/composer-fields'
import { useUIStore } from '../../shell/ui-store'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { isTextEntryTarget } from '../../ui/text-entry'

/** `heading`: as a link names it. */
export type FilePlace = { line?: number; column?: number; heading?: string }

/** Opens a file for somebody who wants to write or scroll in it. */
export function openFileToUse(workspace: string, path: string, { line, column, heading }: FilePlace = {}): void {
  if (line) {
    useUIStore.getState().openContextFileAtLine(workspace, path, line, column)
    return askForFocus('open-file')
  }
  useUIStore.getState().openContextFile(workspace, path)
  askForFileFocus(path, { heading })
}

/** Of a file that is open. */
export function askForFileFocus(path: string, place: FilePlace = {}): void {
  useUIStore.getState().setPendingFileNavigation({ path, ...place })
  askForFocus('open-file')
}

/**
 * Called by what shows the file once it can take the focus. Whoever has gone to another text meanwhile writes there, and whoever only
 * looks something up for a message does not mean to write into the file.
 */
export function takeFileFocus(element: { focus(): void } | null | undefined): void {
  const isFree = isFocusAwaited('open-file') || !(isTextEntryTarget(document.activeElement) || isMessageGoingOn())
  if (!isFingerAtWork() && isFree) element?.focus()
  settleFocus('open-file')
}
