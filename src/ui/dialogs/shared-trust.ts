import { createQuestion } from './question'

export type SharedTrustRequest = {
  /** Where the commands would run. */
  runsIn: 'space' | 'project'
  /** The file that everybody who works on the project shares. */
  sharedPath: string
  setupCommands: string[]
  actions: { name: string; command: string }[]
}

/** What `SharedTrustDialog` asks before any command of a shared configuration runs. */
export const sharedTrustQuestion = createQuestion<SharedTrustRequest, 'skip' | 'trust'>('skip')
