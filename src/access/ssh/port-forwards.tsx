/*
 * Edits the list of port forwards of one SSH instance. Nothing is stored here: the list comes in
 * from the parent, and each edit goes back up as a whole new array, from a host or port input
 * through its forward to the list. The type of a forward decides which end listens and which is
 * the target, and so the labels, the arrow in the summary and whether a remote end is shown at
 * all.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { randomId } from '../../lib/random-id'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { NumberInput } from '../../ui/number-input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { forwardTypes, type SshPortForward } from './ssh-instance'

/**
 * The list is readonly because edits must not change it in place; onChange gets a fresh array
 * instead.
 */
type PortForwardsProps = { forwards: readonly SshPortForward[]; onChange: (forwards: SshPortForward[]) => void }

/** Further ports that the SSH connection carries. */
export function PortForwards({ forwards, onChange }: PortForwardsProps) {
  const { t } = useI18n()
  // Replacing and removing both go by id, so ids must be unique within the list: two equal ones
  // would be changed or removed together. A new forward starts as 'local' without ports, so its
  // summary and its open button stay away until ports are entered.
  return (
    <fieldset className="flex flex-col gap-2">
      <legend className="mb-2 text-ui">{t('settings.remoteInstances.ssh.forwards')}</legend>
      {forwards.map((forward) => (
        <Forward
          key={forward.id}
          forward={forward}
          onChange={(next) => onChange(forwards.map((other) => (other.id === next.id ? next : other)))}
          onRemove={() => onChange(forwards.filter(({ id }) => id !== forward.id))}
        />
      ))}
      <Button
        variant="outline"
        size="sm"
        className="self-start"
        onClick={() => onChange([...forwards, { id: randomId(), enabled: true, type: 'local' }])}
      >
        {t('settings.remoteInstances.ssh.addForward')}
      </Button>
    </fieldset>
  )
}

type ForwardProps = { forward: SshPortForward; onChange: (forward: SshPortForward) => void; onRemove: () => void }

function Forward({ forward, onChange, onRemove }: ForwardProps) {
  const { t } = useI18n()
  const { type, enabled, localHost, localPort, remoteHost, remotePort } = forward
  const openLocal = async () => {
    const isOpened = await openExternalLink(`http://${localHost || 'localhost'}:${localPort}`)
    if (!isOpened) toast.error(t('settings.remoteInstances.page.toast.openLocalEndpointFailed'))
  }
  return (
    <div className="flex flex-col gap-2 rounded-md border p-2">
      <div className="flex items-center gap-2">
        <Select
          value={type}
          onValueChange={(next) => onChange({ ...forward, type: forwardTypes.find((known) => known === next) ?? 'local' })}
        >
          <SelectTrigger aria-label={t('settings.remoteInstances.page.field.forwardType')}>
            <SelectValue>{t(`settings.remoteInstances.page.forwardType.${type}`)}</SelectValue>
          </SelectTrigger>
          <SelectContent>
            {forwardTypes.map((known) => (
              <SelectItem key={known} value={known}>
                {t(`settings.remoteInstances.page.forwardType.${known}`)}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
        <span className="grow" />
        {type === 'local' && Boolean(localPort) && (
          <IconButton icon="external-link" label={t('settings.remoteInstances.page.actions.openLocal')} onClick={() => void openLocal()} />
        )}
        <ToggleSwitch
          aria-label={t('settings.remoteInstances.page.actions.enableForwardAria')}
          checked={enabled}
          onCheckedChange={(isOn) => onChange({ ...forward, enabled: isOn })}
        />
        <IconButton icon="delete-bin" label={t('settings.remoteInstances.ssh.removeForward')} onClick={onRemove} />
      </div>
      <p className="text-meta text-muted-foreground">{t(`settings.remoteInstances.ssh.forwardInfo.${type}`)}</p>
      {Boolean(localPort) && (type === 'dynamic' || Boolean(remotePort)) && (
        <p dir="ltr" className="font-mono text-code wrap-anywhere">
          {describeForward(forward, t)}
        </p>
      )}
      <Side
        label={t(`settings.remoteInstances.page.field.${type === 'remote' ? 'localTarget' : 'localListen'}`)}
        host={localHost ?? '127.0.0.1'}
        port={localPort}
        onChange={(host, port) => onChange({ ...forward, localHost: host, localPort: port })}
      />
      {type !== 'dynamic' && (
        <Side
          label={t(`settings.remoteInstances.page.field.${type === 'remote' ? 'remoteListen' : 'remoteTarget'}`)}
          host={remoteHost ?? ''}
          port={remotePort}
          onChange={(host, port) => onChange({ ...forward, remoteHost: host, remotePort: port })}
        />
      )}
    </div>
  )
}

/** What leads where, in the direction of the connections. */
function describeForward({ type, localHost, localPort, remoteHost, remotePort }: SshPortForward, t: Translate): string {
  // Here || also catches an emptied host, which ?? would let through as ":8080".
  const here = t('settings.remoteInstances.ssh.here', { address: `${localHost || '127.0.0.1'}:${localPort}` })
  // Leaves before the remote end is read, since that may still hold values from an earlier type.
  if (type === 'dynamic') return `${here} → …`
  const there = t('settings.remoteInstances.ssh.there', { address: `${remoteHost || '127.0.0.1'}:${remotePort}` })
  return type === 'remote' ? `${there} → ${here}` : `${here} → ${there}`
}

/**
 * Host and port travel together, so the parent can set both fields in one change. An undefined
 * port means that none is chosen.
 */
type SideProps = { label: string; host: string; port: number | undefined; onChange: (host: string, port: number | undefined) => void }

function Side({ label, host, port, onChange }: SideProps) {
  const { t } = useI18n()
  // The two inputs have the same general names at either end, so the group's label tells a screen
  // reader which end they belong to. Each input passes the other's current value along unchanged.
  // Clearing the port reports undefined, not 0.
  return (
    <div role="group" aria-label={label} className="flex flex-wrap items-center gap-2 text-meta text-muted-foreground">
      <span className="min-w-28">{label}</span>
      <Input
        inputSize="compact"
        dir="ltr"
        className="w-auto flex-[1_1_8rem]"
        aria-label={t('settings.remoteInstances.ssh.field.host')}
        placeholder="localhost"
        value={host}
        onChange={({ target }) => onChange(target.value, port)}
      />
      <NumberInput
        aria-label={t('settings.remoteInstances.ssh.field.port')}
        value={port}
        min={1}
        max={65_535}
        emptyLabel={t('settings.remoteInstances.page.field.auto')}
        onValueChange={(next) => onChange(host, next)}
        onClear={() => onChange(host, undefined)}
      />
    </div>
  )
}
