import { create } from 'zustand'

/** What is being read aloud in this window, one text at a time. The chat shows it, and the settings when a voice is tried. */
type Reading = { key: string; stop(): void }

export const useReadingStore = create<{ reading: Reading | null }>()(() => ({ reading: null }))

export function stopReading(): void {
  useReadingStore.getState().reading?.stop()
}
