/*
 * Provides the sign and the buttons that a space gets in the list of sessions, exported together
 * as one part for the shell. Both components receive just an id and look the space up in the
 * store, so they follow its changes and draw nothing when it isn't there. State settles on a
 * single sign by testing in order of precedence, and Actions picks its buttons by the state of the
 * space.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { SpaceGroupPart } from '../../shell/space-group-parts'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { describeStep } from '../state/describe-step'
import { explainUnreachable } from '../state/explain-unreachable'
import { runSpaceAction } from '../state/space-actions'
import { startChatInSpace } from '../state/space-follower'
import { describeLacking, listLackingProviders } from '../state/space-models'
import { openSpaceDialog, useSpacesStore } from '../state/spaces-store'
import { SpaceMenu } from './space-row'

// A space in the list of sessions.

const useSpace = (spaceId: string) => useSpacesStore((state) => state.journey?.get(spaceId))

/** In one sign or word. The page of spaces has more to say. */
function State({ spaceId }: { spaceId: string }) {
  const { t } = useI18n()
  const space = useSpace(spaceId)
  const note = useSpacesStore((state) => state.actions.get(spaceId))
  if (!space) return null
  const { state, step, failure } = space
  // An action under way has a note with failure null. A missing note yields undefined and a failed
  // action its reason, and neither counts as busy.
  const isBusy = note?.failure === null
  // An action goes before the state: a space that is 'exited' and being started shows the spinner
  // here, not the word for a stopped one.
  if (isBusy || state === 'preparing') {
    return (
      <Icon
        name="loader-4"
        aria-label={isBusy ? t(`spaces.busy.${note.action}`) : describeStep(step)}
        className="size-3.5 shrink-0 animate-spin"
      />
    )
  }
  if (state === 'exited') return <span className="shrink-0 text-meta text-faint-foreground">{t('spaces.state.exited')}</span>
  // There is room for one sign, so only the first provider counts. A space that isn't running is
  // not asked about its providers.
  const [lacking] = state === 'running' ? listLackingProviders(space) : []
  if (lacking)
    return (
      <Icon name="key" aria-label={describeLacking(space, lacking.provider, lacking.reason)} className="size-3.5 shrink-0 text-warning" />
    )
  // Beyond this line a running space is one with damage, which is why `running` has a text among
  // the problems below.
  if (state === 'running' && !space.damage) return null
  // 'preparing' and 'exited' have returned above, so these four keys cover what is left. A new
  // state in the contract needs an entry here or a return of its own before it. All four texts are
  // built each time, hence the fallback for a space without a failure.
  const problem = {
    running: t('spaces.state.gateLost'),
    missing: t('spaces.state.missing'),
    unreachable: explainUnreachable(space),
    failed: t('spaces.state.failed', { reason: failure?.message ?? '' }),
  }
  return <Icon name="alert" aria-label={problem[state]} className="size-3.5 shrink-0 text-warning" />
}

function Actions({ spaceId, onMenuChange }: { spaceId: string; onMenuChange(isOpen: boolean): void }) {
  const { t } = useI18n()
  const space = useSpace(spaceId)
  if (!space) return null
  // With two providers lacking, the key button opens the access dialog for the first. The second
  // gets its turn once the first is no longer listed.
  const [lacking] = space.state === 'running' ? listLackingProviders(space) : []
  return (
    <>
      {lacking && (
        <IconButton
          icon="key"
          label={t('spaces.keys.give')}
          className="mv-row-action"
          onClick={() => openSpaceDialog('access', spaceId, lacking.provider)}
        />
      )}
      <SpaceMenu space={space} className="mv-row-action" onOpenChange={onMenuChange} />
      {space.state === 'exited' && (
        <IconButton
          icon="play"
          label={t('spaces.actions.start')}
          className="mv-row-action"
          onClick={() => void runSpaceAction(spaceId, 'start')}
        />
      )}
      {space.state === 'running' && (
        <IconButton icon="add" label={t('spaces.row.newChat')} className="mv-row-action" onClick={() => startChatInSpace(spaceId)} />
      )}
    </>
  )
}

export const spaceGroup: SpaceGroupPart = { State, Actions }
