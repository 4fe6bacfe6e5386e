/*
 * Turns the state of a space into short lines of text, many with a link that does something about
 * it. An action under way or a space in preparation takes up the whole status. After that a failed
 * action and a half-finished writing are put above the line for the state, and each state but a
 * sound running one returns early. A running space can show several lines at once, and the plain
 * "running" line appears only when its conditions find nothing else to tell.
 */
import type { SpaceEntry } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import { mergeClassNames } from '../../ui/class-names'
import { explainUnreachable } from '../state/explain-unreachable'
import { describeSetup, describeStep } from '../state/describe-step'
import { takeBackChanges } from '../state/interrupted-writing'
import { runSpaceAction } from '../state/space-actions'
import { describeLacking, listLackingProviders, useProviderNames } from '../state/space-models'
import { openSpaceDialog, type SpaceAction, useSpacesStore } from '../state/spaces-store'

/**
 * LineProps takes its tones from these keys, so a tone added here can be used by a line at once.
 */
const tones = { muted: 'text-muted-foreground', warning: 'text-warning', error: 'text-error' }

type LineProps = { tone?: keyof typeof tones; isBusy?: boolean; text: string; action?: { label: string; run(): void } }

/**
 * Long texts, such as an error from a command, are cut after four lines. The title holds the whole
 * text.
 */
function StatusLine({ tone = 'muted', isBusy = false, text, action }: LineProps) {
  return (
    <p className={mergeClassNames('flex min-w-0 items-center gap-1.5 text-meta', tones[tone])}>
      {isBusy && <Spinner className="size-3 shrink-0" />}
      <span className="line-clamp-4 min-w-0 break-words" title={text}>
        {text}
      </span>
      {action && (
        <LinkButton className="shrink-0" onClick={action.run}>
          {action.label}
        </LinkButton>
      )}
    </p>
  )
}

/** How a space stands, and what can be done about it. The first thing that is not as it should be counts. */
export function SpaceStatus({ space }: { space: SpaceEntry }) {
  const { t } = useI18n()
  // Called for its effect, as nothing is returned to use here. It has to stay above the early
  // returns, since React needs the same hooks on each render.
  useProviderNames(space)
  const note = useSpacesStore((state) => state.actions.get(space.id))
  const { id, state, step, failure, damage, setup, wantedDomains, interruption } = space
  // Past this line a note can only be that of a failed action, which the code below relies on when
  // it tests just `note`.
  if (note && note.failure === null) return <StatusLine isBusy text={t(`spaces.busy.${note.action}`)} />
  if (state === 'preparing')
    return (
      <StatusLine
        isBusy
        text={describeStep(step)}
        action={{ label: t('spaces.new.callOff'), run: () => void runSpaceAction(id, 'remove') }}
      />
    )
  // Label and action come from the same name: `offer('start')` is labelled with
  // 'spaces.actions.start' and runs 'start'.
  const offer = (action: SpaceAction) => ({ label: t(`spaces.actions.${action}`), run: () => void runSpaceAction(id, action) })
  // Built once and placed first in each branch below, so a failed action stays visible whatever
  // state the space is in. Trying again repeats the action named in the note. Both lines can
  // appear together, and with neither condition met the fragment is empty.
  const failed = (
    <>
      {note && (
        <StatusLine
          tone="error"
          text={t('spaces.state.actionFailed', { reason: note.failure ?? '' })}
          action={{ label: t('common.tryAgain'), run: () => void runSpaceAction(id, note.action) }}
        />
      )}
      {interruption === 'partly' && (
        <StatusLine
          tone="error"
          text={t('spaces.interrupted.partlyShort')}
          action={{ label: t('spaces.apply.undo'), run: () => void takeBackChanges(id) }}
        />
      )}
    </>
  )
  // A full disk gets a text of its own in place of the message. For other failures the message is
  // inserted, or nothing if there is none.
  if (state === 'failed')
    return (
      <>
        {failed}
        <StatusLine
          tone="error"
          text={t('spaces.state.failed', { reason: failure?.code === 'disk_full' ? t('spaces.state.diskFull') : (failure?.message ?? '') })}
          action={offer('remove')}
        />
      </>
    )
  if (state === 'missing')
    return (
      <>
        {failed}
        <StatusLine tone="error" text={t('spaces.state.missing')} action={offer('remove')} />
      </>
    )
  if (state === 'unreachable')
    return (
      <>
        {failed}
        <StatusLine tone="warning" text={explainUnreachable(space)} />
      </>
    )
  // The states tested above have returned, so this is a space that is 'exited'.
  if (state !== 'running')
    return (
      <>
        {failed}
        <StatusLine text={t('spaces.state.exited')} action={offer('start')} />
      </>
    )
  // The space runs but has damage. Stopping it is the one thing offered, and keys, domains and
  // setup are not mentioned until the damage is gone.
  if (damage)
    return (
      <>
        {failed}
        <StatusLine tone="error" text={t('spaces.state.gateLost')} action={offer('stop')} />
      </>
    )
  const lacking = listLackingProviders(space)
  const settingUp = describeSetup(setup)
  // These lines don't exclude each other: two lacking providers and three wanted domains give two
  // lines for the providers and one for the first domain. The "running" line needs no failed
  // action, no lacking provider, no wanted domain, and a setup that is done or doesn't exist.
  return (
    <>
      {failed}
      {lacking.map(({ provider, reason }) => (
        <StatusLine
          key={provider}
          tone="warning"
          text={describeLacking(space, provider, reason)}
          action={{ label: t('spaces.keys.give'), run: () => openSpaceDialog('access', id, provider) }}
        />
      ))}
      {wantedDomains.length > 0 && (
        <StatusLine
          tone="warning"
          text={t('spaces.wanted.text', { domain: wantedDomains[0]! })}
          action={{ label: t('spaces.wanted.decide'), run: () => openSpaceDialog('access', id) }}
        />
      )}
      {settingUp !== null && <StatusLine isBusy text={settingUp} />}
      {setup?.state === 'interrupted' && <StatusLine tone="warning" text={t('spaces.state.setupInterrupted')} action={offer('setup')} />}
      {setup?.state === 'failed' && (
        <StatusLine
          tone="warning"
          text={t(setup.timedOut ? 'spaces.state.setupTimedOut' : 'spaces.state.setupFailed', { command: setup.command })}
          action={{ label: t('spaces.state.setupDetails'), run: () => openSpaceDialog('setup', id) }}
        />
      )}
      {!note && lacking.length === 0 && wantedDomains.length === 0 && (!setup || setup.state === 'done') && (
        <StatusLine text={t('spaces.state.running')} />
      )}
    </>
  )
}
