import type { IconName } from '../../ui/icons/icon'
import type { Tone } from '../../kit/panels/panel-parts'
import type { RunState } from './subagents'

/** How a run looks; what it is called stands in the texts under its name. */
export const runLooks: Record<RunState, { icon: IconName; tone: Tone }> = {
  needsPermission: { icon: 'question', tone: 'warning' },
  askedQuestion: { icon: 'question', tone: 'warning' },
  working: { icon: 'record-circle', tone: 'info' },
  done: { icon: 'checkbox-circle', tone: 'success' },
  failed: { icon: 'close-circle', tone: 'error' },
  stopped: { icon: 'stop-circle', tone: 'muted' },
  unknown: { icon: 'time', tone: 'muted' },
}
