import { create } from 'zustand'
import { registerSessionForgetting } from '../../sync/forget-session'

/** What is being read aloud in this window, one text at a time. The chat shows it, and the settings when a voice is tried. */
type Reading = { key: string; sessionId?: string; stop(): void }

export const useReadingStore = create<{ reading: Reading | null }>()(() => ({ reading: null }))

registerSessionForgetting('reading-aloud', ({ sessionId }) => {
  const { reading } = useReadingStore.getState()
  if (reading?.sessionId === sessionId) reading.stop()
})

export function stopReading(): void {
  useReadingStore.getState().reading?.stop()
}
