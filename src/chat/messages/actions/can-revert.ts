import { createContext } from 'react'

/** False in a chat without a composer: that is where a reverted prompt returns to, and where a revert is taken back. */
export const CanRevertContext = createContext(true)
