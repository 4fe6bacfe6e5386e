import { useSyncExternalStore } from 'react'
import { updateSettings } from '../runtime/settings/settings-record'
import { getLocalStorage } from '../runtime/storage'

// Two switches of the file lists. They are kept as single values of the browser's storage, which all windows follow and
// which settings from the server replace.

export type SwitchOptions = {
  /** False: the value need not be saved to the server. */
  persist?: boolean
}

type SwitchDefinition = {
  storageKey: string
  changeEvent: string
  initial: boolean
  settingKey: 'directoryShowHidden' | 'filesViewShowGitignored'
}

function createSwitch({ storageKey, changeEvent, initial, settingKey }: SwitchDefinition) {
  const get = (): boolean => {
    const stored = typeof window === 'undefined' ? null : getLocalStorage().getItem(storageKey)
    return stored === null ? initial : stored === 'true'
  }
  const announce = () => window.dispatchEvent(new Event(changeEvent))
  const set = (value: boolean, { persist = true }: SwitchOptions = {}) => {
    if (typeof window === 'undefined') return
    getLocalStorage().setItem(storageKey, String(value))
    announce()
    if (persist) void updateSettings({ [settingKey]: value })
  }
  /** Other windows report a change by a storage event, this one by the switch's own. */
  const subscribe = (listener: () => void) => {
    window.addEventListener('storage', listener)
    window.addEventListener(changeEvent, listener)
    return () => {
      window.removeEventListener('storage', listener)
      window.removeEventListener(changeEvent, listener)
    }
  }
  return { get, set, announce, useValue: () => useSyncExternalStore(subscribe, get) }
}

const showHidden = createSwitch({
  storageKey: 'directoryTreeShowHidden',
  changeEvent: 'directory-show-hidden-change',
  initial: true,
  settingKey: 'directoryShowHidden',
})

const showGitignored = createSwitch({
  storageKey: 'filesViewShowGitignored',
  changeEvent: 'files-view-show-gitignored-change',
  initial: false,
  settingKey: 'filesViewShowGitignored',
})

export const getDirectoryShowHidden = showHidden.get
export const setDirectoryShowHidden = showHidden.set
export const useDirectoryShowHidden = showHidden.useValue

export const setFilesViewShowGitignored = showGitignored.set
export const useFilesViewShowGitignored = showGitignored.useValue

/** For whoever wrote the stored values directly. */
export function announceFileListingSwitches(): void {
  showHidden.announce()
  showGitignored.announce()
}
