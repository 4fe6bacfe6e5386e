import { useUIStore } from '../../shell/ui-store'
import { keepKeysAhead } from '../../ui/keys-ahead'
import { isTyping } from '../../ui/typing'

/** In milliseconds. Whoever waited longer has turned to something else. */
const longestWait = 5_000

let release: (() => void) | null = null
let patience: ReturnType<typeof setTimeout> | undefined

/** From now on keys are for a file that is about to open. Answers how to call that off. */
export function keepKeysForFile(): () => void {
  stopWaiting()
  release = keepKeysAhead(stopWaiting)
  patience = setTimeout(stopWaiting, longestWait)
  return stopWaiting
}

/** Opens a file for somebody who wants to write or scroll in it. */
export function openFileToUse(workspace: string, path: string): void {
  useUIStore.getState().openContextFile(workspace, path)
  askForFileFocus(path)
}

/** Of a file that is open. */
export function askForFileFocus(path: string): void {
  useUIStore.getState().setPendingFileNavigation({ path })
  keepKeysForFile()
}

/** Called by what shows the file once it can take the focus. Whoever has begun to write somewhere else goes on doing so. */
export function takeFileFocus(element: { focus(): void } | null | undefined): void {
  if (release || !isTyping()) element?.focus()
  stopWaiting()
}

function stopWaiting(): void {
  clearTimeout(patience)
  release?.()
  release = null
}
