import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import type { PaletteCommand } from '../../shell/palette-commands'
import { useTerminalStore } from '../sessions/terminal-store'
import { isActionLive } from './action-folders'
import { actionIcon } from './action-icons'
import { useActionPlace } from './action-place'
import { runAction, stopAction } from './run-action'
import { findRun, useProjectActions } from './use-project-actions'

/** Starts or stops each action of the chat's project, for the command palette. One that is being stopped has no command. */
export function useActionCommands(): readonly PaletteCommand[] {
  const { t } = useI18n()
  const place = useActionPlace()
  const { actions } = useProjectActions(place)
  const states = useTerminalStore(
    useShallow(() => {
      return place && Array.isArray(actions) ? actions.map((action) => findRun(place, action)?.status) : []
    }),
  )
  return useMemo(() => {
    if (!place || !Array.isArray(actions)) return []
    return actions.flatMap((action, index): PaletteCommand[] => {
      const { id, name } = action
      // What the row says is what happens, also when the run has ended since.
      const isLive = isActionLive(states[index])
      if (states[index] === 'stopping') return []
      return [
        {
          id: `project-action:${id}`,
          title: (translate) => translate(isLive ? 'projectActions.dialog.stopAria' : 'projectActions.dialog.runAria', { name }),
          icon: isLive ? 'stop' : actionIcon(action),
          isSecondary: true,
          run: () => (isLive ? stopAction(place, action, t) : runAction(place, action, t)),
        },
      ]
    })
  }, [place, actions, states, t])
}
