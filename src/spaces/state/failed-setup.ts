import { translateNow } from '../../i18n/translate-now'
import { toast } from '../../ui/toast'
import { openSpaceDialog, useSpacesStore } from './spaces-store'

/** An agent may be at work there already, without what the setup was to bring. Follows the list of spaces and answers how to leave. */
export function tellOfFailedSetup(): () => void {
  return useSpacesStore.subscribe(({ journey, actions }, before) => {
    for (const { id, name, state, setup } of journey?.values() ?? []) {
      const former = before.journey?.get(id)?.setup?.state
      if (setup?.state !== 'failed' || (former !== 'queued' && former !== 'running')) continue
      // Whoever stops or deletes a space ends its setup.
      if (state !== 'running' || actions.get(id)?.failure === null) continue
      toast.error(translateNow('spaces.setup.output.title', { name }), {
        description: translateNow(setup.timedOut ? 'spaces.state.setupTimedOut' : 'spaces.state.setupFailed', { command: setup.command }),
        action: { label: translateNow('spaces.state.setupDetails'), onClick: () => openSpaceDialog('setup', id) },
      })
    }
  })
}
