/*
 * Renders the settings cards for the two places where spaces can run: the server's own container
 * engine and one other machine. Each card takes a reading of its place and hands it to shared
 * rows, which show either a problem or the version, disk use and leftovers. The spaces themselves
 * come from the spaces store, sorted into groups by place, state and failure. Changing the machine
 * goes through a form that asks before running spaces are left behind, saves, and then refreshes
 * both the machine and the spaces.
 */
import { type FormEvent, useState } from 'react'
import { type SpaceEntry, type SpacePlaceId, spacesMachine } from '../../contract/spaces'
import { askToTrustHost } from '../../git/identities/trust-host'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { translateNow } from '../../i18n/translate-now'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Input } from '../../ui/input'
import { Spinner } from '../../ui/spinner'
import { PlaceProblem } from '../dialogs/place-problem'
import { type PlaceReading, useMachine, usePlace } from '../dialogs/use-places'
import { SpaceRow } from '../page/space-row'
import { refreshSpaces, useSpacesStore } from '../state/spaces-store'
import { DiskRows } from './disk-rows'
import { ForgottenRows } from './forgotten-rows'

/** The container engine of the server's machine. */
export function PlaceCard() {
  const { t } = useI18n()
  const reading = usePlace('docker')
  return (
    <SettingsCard title={t('settings.morvalen.spaces.places.title')}>
      <PlaceRows id="docker" {...reading} />
    </SettingsCard>
  )
}

/**
 * Shared by both cards. A problem is handled first, because a place may be known and still have
 * one, and its setup then supplies the remedy.
 */
function PlaceRows({ id, place, problem, check }: PlaceReading & { id: SpacePlaceId }) {
  const { t } = useI18n()
  const journey = useSpacesStore((state) => state.journey)
  // Spaces of closed projects, and of a machine that was removed, stand elsewhere on this page.
  const spaces = [...(journey?.values() ?? [])].filter(
    ({ placeId, failure, projectDirectory }) => placeId === id && failure?.code !== 'place_not_found' && projectDirectory,
  )
  // While the place has a problem, its spaces are listed whatever their state, under a heading
  // that says they were last seen. The disk and forgotten rows aren't mounted, so they don't call
  // a place that can't answer properly.
  if (problem) {
    return (
      <>
        <div className="px-3.5 py-2.5">
          <PlaceProblem message={problem} remedy={place?.setup.remedy} onCheck={check} />
        </div>
        {spaces.length > 0 && (
          <SpaceRows
            heading={t(
              byCount(spaces.length, 'settings.morvalen.spaces.places.lastSeenSingle', 'settings.morvalen.spaces.places.lastSeenPlural'),
              { count: spaces.length },
            )}
            spaces={spaces}
          />
        )}
      </>
    )
  }
  // The counts and the list below split by state: with two running, one exited and one failed, the
  // row says 2 and 1, and the failed one is listed under the leftovers. Spaces in other states,
  // such as preparing, appear in neither.
  const running = spaces.filter(({ state }) => state === 'running').length
  const stopped = spaces.filter(({ state }) => state === 'exited').length
  const left = spaces.filter(({ state }) => state === 'missing' || state === 'failed')
  if (!place)
    return (
      <SettingsCardRow label={t('settings.morvalen.spaces.places.reading')}>
        <Spinner />
      </SettingsCardRow>
    )
  return (
    <>
      <SettingsCardRow
        label={t('settings.morvalen.spaces.places.ready', { version: place.version })}
        description={running + stopped > 0 ? t('settings.morvalen.spaces.places.spaceCount', { running, stopped }) : undefined}
      />
      <DiskRows placeId={place.id} />
      <ForgottenRows placeId={place.id} />
      {left.length > 0 && <SpaceRows heading={t('settings.morvalen.spaces.places.leftBehind')} spaces={left} />}
    </>
  )
}

function SpaceRows({ heading, spaces }: { heading: string; spaces: readonly SpaceEntry[] }) {
  return (
    <div>
      <p className="px-3.5 pt-2.5 text-muted-foreground">{heading}</p>
      <ul className="divide-y divide-border">
        {spaces.map((space) => (
          <SpaceRow key={space.id} space={space} showFolder />
        ))}
      </ul>
    </div>
  )
}

/** A machine that spaces can run on besides, and spaces that wait on one that was removed. */
export function MachineCard() {
  const { t } = useI18n()
  const { machine, again } = useMachine()
  const reading = usePlace('machine', machine)
  const journey = useSpacesStore((state) => state.journey)
  // The counterpart of the filter in PlaceRows, which leaves out this failure, so a space isn't
  // listed twice on the card. It works without a machine too, when these spaces are all that is
  // left of one.
  const left = [...(journey?.values() ?? [])].filter(({ failure }) => failure?.code === 'place_not_found')
  return (
    <SettingsCard title={t('settings.morvalen.spaces.machine.title')}>
      <MachineRow key={machine} machine={machine} onChange={again} />
      {machine && <PlaceRows id="machine" {...reading} />}
      {left.length > 0 && (
        <ul className="divide-y divide-border">
          {left.map((space) => (
            <SpaceRow key={space.id} space={space} showFolder />
          ))}
        </ul>
      )}
    </SettingsCard>
  )
}

function MachineRow({ machine, onChange }: { machine: string | null; onChange(): void }) {
  const { t } = useI18n()
  // The initial text is read once per mount. MachineCard uses the machine as the key, so a changed
  // machine mounts the row anew and the field starts from the saved value.
  const [text, setText] = useState(machine ?? '')
  const [isBusy, setBusy] = useState(false)
  const [failure, setFailure] = useState<string | null>(null)
  // Compared after trimming, with null as empty text: " box " for the saved "box" isn't new, so
  // the button offers removal. Clearing the field of a saved machine is new, and submitting it
  // sends the same empty text as removing does.
  const isNew = text.trim() !== (machine ?? '')

  const save = async (next: string) => {
    // Asked before the row turns busy, so declining leaves the form just as it was.
    if (!(await askToLeave(machine))) return
    setBusy(true)
    setFailure(null)
    // A function and not a started call, because it may have to be sent a second time.
    const send = () => callServer('/api/spaces/machine', spacesMachine, { method: 'PUT', body: { machine: next } })
    await send()
      .catch(async (error: unknown) => {
        // Only a host that isn't known yet leads to the question of trust. If the user agrees, the
        // call is sent once more. A refusal, any other error or a second failure ends up in the
        // message under the field.
        const isStranger = error instanceof ServerCallError && error.code === 'machine_unknown'
        if (!isStranger || !(await askToTrustHost({ address: addressOf(next) }))) throw error
        return send()
      })
      .then(onChange, (error: unknown) => setFailure(explainFailure(error)))
    setBusy(false)
    // Runs after a failure too. A new machine changes which spaces can be reached, and the lists
    // on this page read them from the store.
    void refreshSpaces()
  }
  // Keeps the browser from submitting the form itself. The check is repeated here because a submit
  // needn't come from a click on the button.
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (isNew && !isBusy) void save(text.trim())
  }
  return (
    <SettingsCardRow
      settingsItem="general.isolated-spaces-machine"
      labelId="spaces-machine"
      descriptionId="spaces-machine-info"
      label={t('settings.morvalen.spaces.machine.label')}
      description={t('settings.morvalen.spaces.machine.info')}
      footer={
        failure && (
          <p role="alert" className="text-error wrap-anywhere">
            {failure}
          </p>
        )
      }
    >
      <form noValidate className="flex min-w-0 gap-2" onSubmit={submit}>
        <Input
          className="min-w-0 font-mono"
          aria-labelledby="spaces-machine"
          aria-describedby="spaces-machine-info"
          autoComplete="off"
          autoCapitalize="none"
          spellCheck={false}
          disabled={isBusy}
          value={text}
          onChange={(event) => {
            setText(event.target.value)
            setFailure(null)
          }}
        />
        {(isNew || machine === null) && (
          <Button type="submit" variant="outline" disabled={!isNew || isBusy}>
            {isBusy && <Spinner />}
            {t('settings.morvalen.spaces.machine.check')}
          </Button>
        )}
        {machine !== null && !isNew && (
          <Button type="button" variant="outline" disabled={isBusy} onClick={() => void save('')}>
            {isBusy && <Spinner />}
            {t('settings.morvalen.spaces.machine.remove')}
          </Button>
        )}
      </form>
    </SettingsCardRow>
  )
}

/** As the calls about hosts want it. Where on the host doesn't matter for its key. */
const addressOf = (machine: string) => `${machine.includes('://') ? '' : 'ssh://'}${machine}/space`

/** Asks when spaces are running on the machine that is no longer to be used. */
async function askToLeave(machine: string | null): Promise<boolean> {
  // The count must rest on current states, so the spaces are fetched first. They are then read
  // from the store directly, as this runs outside a component, where hooks can't be used.
  await refreshSpaces()
  const count = [...(useSpacesStore.getState().journey?.values() ?? [])].filter(
    (space) => space.machine === machine && space.state === 'running',
  ).length
  // Without a machine, or with nothing running on it, there is nothing to ask. Stopped spaces
  // don't count: two running and three exited make a question about 2.
  if (machine === null || count === 0) return true
  return confirmQuestion.ask({
    title: translateNow('settings.morvalen.spaces.machine.leave', { machine }),
    message: translateNow(byCount(count, 'settings.morvalen.spaces.machine.stopsSingle', 'settings.morvalen.spaces.machine.stopsPlural'), {
      count,
    }),
    action: translateNow('settings.morvalen.spaces.machine.confirm'),
    decline: translateNow('settings.morvalen.spaces.machine.cancel'),
  })
}
