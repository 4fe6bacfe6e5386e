import { messageActions } from '../shell/chat/message-actions'
import { sessionStatusRows, workStatusParts } from '../shell/chat/work-status-parts'

// What only a session needs, with the readers of Markdown and of tools behind it. The window fetches them ahead. What other rooms add
// comes along: nothing is to move once it shows.

export async function loadTranscript() {
  const [module] = await Promise.all([import('./transcript/view/session-transcript'), messageActions.load()])
  return module.SessionTranscript
}

export const loadFloatingPanels = () => import('./composer/floating-panels').then((module) => module.FloatingPanels)

export const loadHintStrips = () => import('./strips/hint-strips').then((module) => module.HintStrips)

export async function loadWorkStatus() {
  const [module] = await Promise.all([import('./work-status/work-status-panel'), workStatusParts.load(), sessionStatusRows.load()])
  return module.WorkStatusPanel
}
