import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeApi } from '../../runtime/apis'
import { createFilesApi } from '../../runtime/files/files-api'
import { opencodeClient } from '../../runtime/opencode/client'
import { isVSCodeWebView } from '../../runtime/platform'
import { captureRuntime } from '../../runtime/runtime-guard'
import { updateSettings } from '../../runtime/settings/settings-record'
import { getLocalStorage } from '../../runtime/storage'
import { ensureChatDirectoriesLoaded, getChatDirectoryRoot } from './chat-directories'
import { logDebug } from '../debug-log'
import { readEditorFolder } from '../projects/editor-folders'
import { fallbackHomeDirectory, getRememberedHomeDirectory, rememberHomeDirectory, resolveHomeDirectory } from './home-directory'

export type DirectoryState = {
  /** Where views, file search and OpenCode's client look when nobody names a folder; "/" or empty while nothing is known. */
  currentDirectory: string
  /** The folders visited, oldest first. */
  directoryHistory: readonly string[]
  /** The place of the current folder in the history. */
  historyIndex: number
  /** "/" while unknown. */
  homeDirectory: string
  /** This device remembers a folder for the next visit. */
  hasPersistedDirectory: boolean
  /** The home folder is known and the current folder is a real one: views that need a folder wait for it. */
  isHomeReady: boolean
  isSwitchingDirectory: boolean
}

type DirectoryActions = {
  setDirectory(path: string): void
  goBack(): void
  goForward(): void
  /** Shows the place of chats that belong to no project. */
  goToNoProjectDirectory(): Promise<void>
  /** The server told the user's home folder and, where it has one, the root of the chats. */
  synchronizeHomeDirectory(home: string, chatsRoot?: string | null): void
  resetForRuntimeSwitch(): void
}

type Place = Pick<DirectoryState, 'currentDirectory' | 'directoryHistory' | 'historyIndex'>

const storageKey = 'lastDirectory'

/** The window's folder. Every notice of this store may mean changed files: caches of file names are cleared with it. */
export const useDirectoryStore = create<DirectoryState & DirectoryActions>()((set, get) => {
  const moveTo = (place: Place) => {
    const { currentDirectory } = place
    opencodeClient.setDirectory(currentDirectory)
    getLocalStorage().setItem(storageKey, currentDirectory)
    void updateSettings({ lastDirectory: currentDirectory })
    set({ ...place, hasPersistedDirectory: true, isHomeReady: true, isSwitchingDirectory: false })
  }

  const step = (distance: 1 | -1) => {
    const { directoryHistory, historyIndex } = get()
    const currentDirectory = directoryHistory[historyIndex + distance]
    if (currentDirectory !== undefined) moveTo({ currentDirectory, directoryHistory, historyIndex: historyIndex + distance })
  }

  return {
    ...readInitialState(),

    setDirectory(path) {
      const target = expandHomePath(path, findHome(get()) ?? fallbackHomeDirectory())
      if (!target) return
      logDebug('[DirectoryStore] setDirectory called with path:', target)
      moveTo(visit(get(), target))
    },

    goBack: () => step(-1),
    goForward: () => step(1),

    async goToNoProjectDirectory() {
      const runtime = captureRuntime()
      const { currentDirectory: left } = get()
      const [home, chatsRoot] = await Promise.all([
        findHome(get()) ?? resolveHomeDirectory(),
        isVSCodeWebView() ? null : ensureChatDirectoriesLoaded().then(getChatDirectoryRoot, () => null),
      ])
      // Whoever chose a folder meanwhile keeps it.
      if (!runtime.isCurrent() || get().currentDirectory !== left) return
      const target = noProjectDirectory(home, chatsRoot)
      opencodeClient.setDirectory(target)
      getLocalStorage().removeItem(storageKey)
      void updateSettings({ lastDirectory: '' })
      set({ ...visit(get(), target), hasPersistedDirectory: false, isHomeReady: true, isSwitchingDirectory: false })
    },

    synchronizeHomeDirectory(home, chatsRoot = null) {
      rememberHomeDirectory(home)
      const state = get()
      const hasPersistedDirectory = hasStoredDirectory()
      const isPlaceholder = isPlaceholderDirectory(state, hasPersistedDirectory)
      if (home === state.homeDirectory && !isPlaceholder) {
        if (!state.isHomeReady) set({ isHomeReady: true })
        return
      }
      const isRealHome = knownHome(home) !== null
      const isWaitingForChats = isPlaceholder && !isVSCodeWebView() && !chatsRoot
      const place = isPlaceholder ? startAt(noProjectDirectory(home, chatsRoot)) : expandPlace(state, home)
      const { currentDirectory } = place
      if (isRealHome && (isPlaceholder || currentDirectory !== state.currentDirectory)) {
        opencodeClient.setDirectory(currentDirectory)
        if (!isPlaceholder) {
          getLocalStorage().setItem(storageKey, currentDirectory)
          void updateSettings({ lastDirectory: currentDirectory })
        }
      }
      set({
        ...place,
        isSwitchingDirectory: false,
        homeDirectory: home,
        hasPersistedDirectory,
        isHomeReady: isRealHome && !isWaitingForChats,
      })
      if (isRealHome) void updateSettings({ homeDirectory: home })
    },

    resetForRuntimeSwitch() {
      opencodeClient.setDirectory(null)
      // The home folder would be guessed from it while the new server doesn't answer.
      getLocalStorage().removeItem(storageKey)
      set({ ...startAt('/'), homeDirectory: '/', hasPersistedDirectory: false, isHomeReady: false, isSwitchingDirectory: false })
    },
  }
})

registerRuntimeApi('files', () => createFilesApi({ getDirectory: () => useDirectoryStore.getState().currentDirectory }))

// ---- the first folder

function readInitialState(): DirectoryState {
  const isInEditor = isVSCodeWebView()
  const homeDirectory = (isInEditor && readEditorFolder()) || normalizePath(fallbackHomeDirectory()) || '/'
  const currentDirectory = isInEditor ? homeDirectory : expandHomePath(getLocalStorage().getItem(storageKey), homeDirectory)
  if (currentDirectory) opencodeClient.setDirectory(currentDirectory)
  return {
    ...startAt(currentDirectory),
    homeDirectory,
    hasPersistedDirectory: hasStoredDirectory(),
    isHomeReady: knownHome(homeDirectory) !== null && currentDirectory !== '',
    isSwitchingDirectory: false,
  }
}

function hasStoredDirectory(): boolean {
  return Boolean(getLocalStorage().getItem(storageKey)?.trim())
}

/** Nobody chose the folder that the window shows. */
function isPlaceholderDirectory({ currentDirectory, homeDirectory, isHomeReady }: DirectoryState, isStored: boolean): boolean {
  if (currentDirectory === '' || currentDirectory === '/') return !isHomeReady || !isStored
  // The user has opened it in the editor.
  if (currentDirectory === readEditorFolder()) return false
  return !isStored && (currentDirectory === homeDirectory || currentDirectory === getChatDirectoryRoot())
}

// ---- home

function findHome({ homeDirectory }: DirectoryState): string | null {
  return knownHome(getRememberedHomeDirectory()) ?? knownHome(homeDirectory)
}

function knownHome(home: string | null): string | null {
  return home && home !== '/' ? home : null
}

/** "~" at the start of a path stands for the home folder, where that is known. */
export function expandHomePath(path: string | null, home: string | null): string {
  const text = path?.trim() ?? ''
  const folder = knownHome(home)
  return normalizePath(folder && /^~(?=$|[\\/])/.test(text) ? folder + text.slice(1) : text)
}

function noProjectDirectory(home: string, chatsRoot: string | null): string {
  return (!isVSCodeWebView() && chatsRoot) || home
}

// ---- history

function startAt(currentDirectory: string): Place {
  return { currentDirectory, directoryHistory: [currentDirectory], historyIndex: 0 }
}

/** As in a browser: a new place takes that of all that one could have gone forward to. */
function visit({ directoryHistory, historyIndex }: Place, target: string): Place {
  if (directoryHistory[historyIndex] === target) return { currentDirectory: target, directoryHistory, historyIndex }
  const visited = [...directoryHistory.slice(0, historyIndex + 1), target]
  return { currentDirectory: target, directoryHistory: visited, historyIndex: visited.length - 1 }
}

/** The same places, with the home folder in them now that it is known. */
function expandPlace({ currentDirectory, directoryHistory, historyIndex }: Place, home: string): Place {
  return {
    currentDirectory: expandHomePath(currentDirectory, home),
    directoryHistory: directoryHistory.map((directory) => expandHomePath(directory, home)),
    historyIndex,
  }
}
