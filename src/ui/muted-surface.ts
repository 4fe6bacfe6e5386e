import { createContext } from 'react'

/** True for what lies on a muted surface, such as a side panel: there background and muted surface change places. */
export const MutedSurfaceContext = createContext(false)
