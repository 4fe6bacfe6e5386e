import { useContext, useMemo } from 'react'
import { containingDirectory, relativePath, resolvePath } from '../../lib/paths'
import { RuntimeApisContext } from '../../runtime/apis'
import { useChatScope } from '../../sessions/chat-scope'
import { getChatDirectory, useChatDirectory } from '../../sessions/directories/chat-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'

/** Paths may be relative to the chat's folder. A member is missing where this window has nothing to show it in. */
export type FileOpener = {
  openFile?(path: string, line?: number): void
  /**
   * `answer`: the message that ended the turn it belongs to. `isOfLastTurn`: where the agent's last turn can be told from what was changed
   * before, it is.
   */
  openDiff?(path: string, change: { line?: number; patch: string; answer?: string; isOfLastTurn?: boolean }): void
  /** Files open in the editor around this page. */
  isEditor: boolean
}

export function useFileOpener(): FileOpener {
  const directory = useChatDirectory() ?? ''
  const { sessionId } = useChatScope()
  const editor = useContext(RuntimeApisContext)?.editor
  const showsFiles = useContextSurfaceViews(({ surfaces }) => surfaces.file !== undefined)
  const showsDiffs = useContextSurfaceViews(({ surfaces }) => surfaces.diff !== undefined)

  return useMemo((): FileOpener => {
    if (!editor) {
      return {
        isEditor: false,
        openFile: showsFiles ? (path, line) => openInPanel(directory, resolvePath(directory, path), line) : undefined,
        openDiff: showsDiffs
          ? (path, { answer, isOfLastTurn }) =>
              openDiffInPanel(directory, path, answer, isOfLastTurn && sessionId === useSessionUiStore.getState().currentSessionId)
          : undefined,
      }
    }
    return {
      isEditor: true,
      openFile: (path, line) => void editor.openFile(resolvePath(directory, path), line),
      openDiff: (path, change) => {
        const absolute = resolvePath(directory, path)
        void editor.openDiff('', absolute, `${relativePath(absolute, directory)} (changes)`, change)
      },
    }
  }, [directory, sessionId, editor, showsFiles, showsDiffs])
}

/** The chat may stand beside that of another folder, whose panels are on screen. They know the last turn of the main chat only. */
function openDiffInPanel(directory: string, path: string, answer?: string, isOfLastTurn = false): void {
  const file = relativePath(resolvePath(directory, path), directory)
  const scope = isOfLastTurn ? 'turn' : undefined
  useUIStore.getState().openContextDiff(getChatDirectory() ?? directory, file, directory, { scope, answer })
}

function openInPanel(chatDirectory: string, path: string, line: number | undefined): void {
  const directory = getChatDirectory() || chatDirectory || containingDirectory('', path)
  const ui = useUIStore.getState()
  if (line === undefined || !Number.isFinite(line)) ui.openContextFile(directory, path)
  else ui.openContextFileAtLine(directory, path, Math.max(1, Math.trunc(line)), 1)
}
