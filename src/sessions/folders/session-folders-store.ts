/*
 * Holds the session folders of one server at a time, by scope, with the ids of the collapsed ones.
 * Edits end in `change`, which raises a counter and has the state written to browser storage soon
 * after; load-folders.ts watches that counter to bring the edits to the server. An edit that
 * answers the very list it was given means that nothing changed, so neither a count nor a write
 * follows. A switch of server replaces the folders, and a forgotten session leaves all scopes.
 */
import { create } from 'zustand'
import type { SessionFolder } from '../../contract/session-folders'
import { randomId } from '../../lib/random-id'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isVSCodeWebView } from '../../runtime/platform'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { registerSessionForgetting } from '../../sync/forget-session'
import { flushFolderWrites, writeFoldersSoon } from './keep-folders'
import { readStoredDeletions, readStoredFolders, type StoredFolders, writeStoredDeletions } from './stored-folders'

export type { SessionFolder } from '../../contract/session-folders'

/** A scope is a group of the sidebar that has folders of its own; the sidebar names it. */
export type SessionFoldersState = StoredFolders & {
  /** The server whose folders these are. */
  runtimeKey: string
  /** Counts the user's changes at this server. */
  changes: number
}

type SessionFoldersActions = {
  getFoldersForScope(scopeKey: string): readonly SessionFolder[]
  /**
   * A blank name becomes "New folder". With an empty `scopeKey` the folder is answered but not
   * stored.
   */
  createFolder(scopeKey: string, name: string, parentId?: string | null): SessionFolder
  renameFolder(scopeKey: string, folderId: string, name: string): void
  /** Also deletes the folders in it. Their sessions stay. */
  deleteFolder(scopeKey: string, folderId: string): void
  toggleFolderCollapse(folderId: string): void
  /** A session leaves the scope's other folders. */
  addSessionToFolder(scopeKey: string, folderId: string, sessionId: string): void
  addSessionsToFolder(scopeKey: string, folderId: string, sessionIds: readonly string[]): void
  removeSessionsFromFolders(scopeKey: string, sessionIds: readonly string[]): void
  removeSessionEverywhere(runtimeKey: string, sessionId: string): void
  resetForRuntimeSwitch(runtimeKey: string): void
}

/**
 * One shared list, so that a scope without folders gives the same reference at each call and
 * selectors see no change.
 */
const noFolders: readonly SessionFolder[] = []

/** The folders in which the user keeps sessions. They come from the server by load-folders.ts, too. */
export const useSessionFoldersStore = create<SessionFoldersState & SessionFoldersActions>()((set, get) => {
  // For edits made here only. load-folders.ts adopts the server's folders by `setState`, which
  // leaves the counter alone and so starts no new save.
  const change = (next: Partial<StoredFolders>) => {
    set({ ...next, changes: get().changes + 1 })
    writeFoldersSoon(get())
  }

  const changeScope = (scopeKey: string, edit: (folders: readonly SessionFolder[]) => readonly SessionFolder[]) => {
    if (!scopeKey) return
    const folders = get().getFoldersForScope(scopeKey)
    const edited = edit(folders)
    if (edited !== folders) change({ foldersMap: { ...get().foldersMap, [scopeKey]: edited } })
  }

  return {
    ...readFoldersOf(getRuntimeKey()),

    getFoldersForScope(scopeKey) {
      const { foldersMap } = get()
      // A plain lookup would find inherited properties for a scope named, say, "constructor".
      return Object.hasOwn(foldersMap, scopeKey) ? foldersMap[scopeKey]! : noFolders
    },

    createFolder(scopeKey, name, parentId = null) {
      const folder = { id: randomId(), name: name.trim() || 'New folder', sessionIds: [], createdAt: Date.now(), parentId }
      changeScope(scopeKey, (folders) => [...folders, folder])
      return folder
    },

    renameFolder(scopeKey, folderId, name) {
      const label = name.trim()
      if (!label) return
      changeScope(scopeKey, (folders) => {
        if (!folders.some(({ id }) => id === folderId)) return folders
        return folders.map((folder) => (folder.id === folderId ? { ...folder, name: label } : folder))
      })
    },

    deleteFolder(scopeKey, folderId) {
      const { foldersMap, collapsedFolderIds, runtimeKey, getFoldersForScope } = get()
      const folders = getFoldersForScope(scopeKey)
      const deleted = collectFamily(folders, folderId)
      if (deleted.size === 0) return
      if (!isVSCodeWebView()) {
        // The mark has to outlast the folder: the merge with the server keeps a folder that is
        // merely absent here, so without a mark it would come back. A VS Code webview never loads
        // from the server, and there nothing would clear the marks.
        const marks = [...deleted].map((id) => [id, Date.now()] as const)
        writeStoredDeletions(runtimeKey, { ...readStoredDeletions(runtimeKey), ...Object.fromEntries(marks) })
      }
      change({
        foldersMap: { ...foldersMap, [scopeKey]: folders.filter(({ id }) => !deleted.has(id)) },
        collapsedFolderIds: new Set([...collapsedFolderIds].filter((id) => !deleted.has(id))),
      })
    },

    toggleFolderCollapse(folderId) {
      const collapsedFolderIds = new Set(get().collapsedFolderIds)
      // `delete` answers false when the id was not in the set, which means the folder was open and
      // is now collapsed.
      if (!collapsedFolderIds.delete(folderId)) collapsedFolderIds.add(folderId)
      change({ collapsedFolderIds })
    },

    addSessionToFolder(scopeKey, folderId, sessionId) {
      get().addSessionsToFolder(scopeKey, folderId, [sessionId])
    },

    addSessionsToFolder(scopeKey, folderId, sessionIds) {
      const added = [...new Set(sessionIds.filter(Boolean))]
      changeScope(scopeKey, (folders) => {
        // Filed means that the target holds all of the sessions and no other folder holds one. An
        // empty list counts as filed, too.
        const isFiled = folders.every(({ id, sessionIds: held }) => {
          return id === folderId ? added.every((session) => held.includes(session)) : !added.some((session) => held.includes(session))
        })
        // An unknown folder must stop here, or the sessions would be taken out of their folders
        // and put nowhere.
        if (isFiled || !folders.some(({ id }) => id === folderId)) return folders
        // They are taken out of the target as well, so none stands there twice: adding [a, c] to
        // [a, b] gives [b, a, c].
        return takeOut(folders, added).map((folder) => {
          return folder.id === folderId ? { ...folder, sessionIds: [...folder.sessionIds, ...added] } : folder
        })
      })
    },

    removeSessionsFromFolders(scopeKey, sessionIds) {
      changeScope(scopeKey, (folders) => takeOut(folders, sessionIds))
    },

    removeSessionEverywhere(runtimeKey, sessionId) {
      const { foldersMap, runtimeKey: own } = get()
      // The store may still hold the folders of one server while the window is already at another;
      // the session is removed only when all three keys agree.
      if (runtimeKey !== own || runtimeKey !== getRuntimeKey()) return
      const scopes = Object.entries(foldersMap).map(([scope, folders]) => [scope, takeOut(folders, [sessionId])] as const)
      if (scopes.some(([scope, folders]) => folders !== foldersMap[scope])) change({ foldersMap: Object.fromEntries(scopes) })
    },

    resetForRuntimeSwitch(runtimeKey) {
      // A delayed write may still be waiting. It must reach storage before the read below, which
      // would otherwise find older folders when the key is the same.
      flushFolderWrites()
      // `set` merges, so the actions stay. The counter falls back to 0, which the subscriber in
      // load-folders.ts does not take for an edit.
      set(readFoldersOf(runtimeKey))
    },
  }
})

function readFoldersOf(runtimeKey: string): SessionFoldersState {
  return { ...readStoredFolders(runtimeKey), runtimeKey, changes: 0 }
}

/** The same list when none of the sessions is in it. */
function takeOut(folders: readonly SessionFolder[], sessionIds: readonly string[]): readonly SessionFolder[] {
  const taken = new Set(sessionIds)
  if (!folders.some((folder) => folder.sessionIds.some((id) => taken.has(id)))) return folders
  return folders.map((folder) => {
    const left = folder.sessionIds.filter((id) => !taken.has(id))
    return left.length === folder.sessionIds.length ? folder : { ...folder, sessionIds: left }
  })
}

/** The folder and all that lie in it, however deep. */
function collectFamily(folders: readonly SessionFolder[], folderId: string): Set<string> {
  // Empty when the scope has no such folder, by which `deleteFolder` knows that there is nothing
  // to do.
  const family = new Set(folders.some(({ id }) => id === folderId) ? [folderId] : [])
  // A Set's loop also visits ids added while it runs, which is how deeper levels are reached. An
  // id enters only once, so even folders that name each other as parent end the loop.
  for (const id of family) {
    for (const folder of folders) if (folder.parentId === id) family.add(folder.id)
  }
  return family
}

registerRuntimeReset('caches', ({ runtimeKey }) => useSessionFoldersStore.getState().resetForRuntimeSwitch(runtimeKey))
registerSessionForgetting('folders', ({ runtimeKey, sessionId }) => {
  useSessionFoldersStore.getState().removeSessionEverywhere(runtimeKey, sessionId)
})
