import { create } from 'zustand'
import { useConfigStore } from '../config-store'

/** In milliseconds. Most interruptions are over by then, and nothing was missed. */
const patience = 2_500

/** Nobody can tell what the agents do while the connection is away. */
export const useAwayStore = create(() => ({ isAway: false }))

let timer: ReturnType<typeof setTimeout> | undefined

useConfigStore.subscribe(({ connectionPhase }, before) => {
  if (connectionPhase === before.connectionPhase) return
  clearTimeout(timer)
  if (connectionPhase === 'reconnecting') timer = setTimeout(() => useAwayStore.setState({ isAway: true }), patience)
  else useAwayStore.setState({ isAway: false })
})
