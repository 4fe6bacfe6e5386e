/*
 * Edits one SSH instance as a draft and saves it through the desktop shell. Inputs write into the
 * draft, which leaves the given instance untouched until saving. Saving normalizes the draft,
 * looks for a problem, may ask for consent, and then stores, reloads and closes, in that order. A
 * problem stops this early, and the form opens its collapsed part if the field in question is in
 * there. The small components at the end give the rows a common look and accessible names.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import { SecretField } from '../../kit/settings/secret-field'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { Button } from '../../ui/button'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../ui/collapsible'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { NumberInput } from '../../ui/number-input'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { PortForwards } from './port-forwards'
import { saveSshInstance } from './ssh-connections'
import { normalizeSshInstanceForSave, type SshPasswordSetting, type SshRemoteInstance } from './ssh-instance'

/**
 * onSaved is awaited before onClose, so the list is up to date by the time the form goes away.
 */
type SshEditorProps = { instance: SshRemoteInstance; onClose: () => void; onSaved: () => Promise<void> }

/** The command is all that most people need. */
export function SshEditor({ instance, onClose, onSaved }: SshEditorProps) {
  const { t } = useI18n()
  // Several editors can be open on the page at once, so fixed input ids would clash.
  const id = useId()
  // Taken from the instance once, at mount. Later reloads of the list don't overwrite what is
  // being typed.
  const [draft, setDraft] = useState(instance)
  // Holds the translation key rather than the text, so the message follows a change of language.
  const [problem, setProblem] = useState<TranslationKey | null>(null)
  const [isOpen, setOpen] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const password = useRef<HTMLTextAreaElement>(null)
  const { remoteMorvalen: remote, localForward, auth } = draft
  // Merges only the top level, so nested objects must be handed over whole. It spreads the draft
  // of the current render: two calls in one handler would lose the first, so fields that change
  // together belong in one call. Any edit also takes the last problem away.
  const change = (fields: Partial<SshRemoteInstance>) => {
    setDraft({ ...draft, ...fields })
    setProblem(null)
  }
  // Spreads the remote settings first, so that { mode: 'external' } keeps the port and the rest.
  const changeRemote = (fields: Partial<SshRemoteInstance['remoteMorvalen']>) => change({ remoteMorvalen: { ...remote, ...fields } })

  const save = async (event: FormEvent) => {
    event.preventDefault()
    // The checks and the shell get the same normalized instance, while the draft keeps the text as
    // it was typed.
    const next = normalizeSshInstanceForSave(draft)
    const found = findProblem(next)
    if (found) {
      setProblem(found.text)
      if (found.isInside) setOpen(true)
      // This problem is solved by typing a password, so the form switches its field on and moves
      // there. It calls setDraft directly because change would also clear the problem that was set
      // just above.
      if (found.text.endsWith('remoteLanNeedsPassword')) {
        // The password's field is there only once the password is kept.
        if (!isKept(auth.morvalenPassword))
          setDraft({ ...draft, auth: { ...auth, morvalenPassword: { enabled: true, store: 'settings' } } })
        // The field may be mounted only by the render that these state changes cause, so the focus
        // waits until after it. Focusing at once could find the ref still null.
        setTimeout(() => password.current?.focus())
      }
      return
    }
    const opensUp = next.localForward.bindHost === '0.0.0.0' && instance.localForward.bindHost !== '0.0.0.0'
    const isMeant =
      !opensUp ||
      (await confirmQuestion.ask({
        title: t('settings.remoteInstances.ssh.openUp.question'),
        message: t('settings.remoteInstances.page.confirm.bindAllInterfaces'),
        action: t('settings.common.actions.saveChanges'),
      }))
    // Whoever says no comes back to the form with the draft as it was.
    if (!isMeant) return
    // Stays set after success, since onClose takes the form away. Only a failure resets it, so
    // that the same draft can be saved again.
    setBusy(true)
    try {
      await saveSshInstance(next)
      await onSaved()
      onClose()
    } catch (error) {
      toast.failure(t('settings.remoteInstances.page.toast.saveFailed'), error)
      setBusy(false)
    }
  }
  return (
    <form className="flex flex-col gap-3 pb-1" data-unsaved={draft !== instance} onSubmit={save}>
      <Field id={`${id}-command`} label={t('settings.remoteInstances.ssh.field.command')}>
        <Input
          id={`${id}-command`}
          dir="ltr"
          autoFocus
          className="not-placeholder-shown:font-mono"
          placeholder="ssh you@machine"
          value={draft.sshCommand}
          onChange={({ target }) => change({ sshCommand: target.value })}
        />
      </Field>
      <Field id={`${id}-name`} label={t('onboarding.remoteConnection.field.nameOptional')}>
        <Input id={`${id}-name`} value={draft.nickname ?? ''} onChange={({ target }) => change({ nickname: target.value })} />
      </Field>
      <Collapsible open={isOpen} onOpenChange={setOpen}>
        <CollapsibleTrigger className="justify-start">
          <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} />
          {t('settings.remoteInstances.ssh.more')}
        </CollapsibleTrigger>
        <CollapsibleContent className="flex flex-col gap-3 px-2 pt-2">
          <Row label={t('settings.remoteInstances.ssh.field.mode')}>
            <SettingsSegmentedControl
              aria-label={t('settings.remoteInstances.ssh.field.mode')}
              value={remote.mode}
              options={(['managed', 'external'] as const).map((value) => ({
                value,
                label: t(`settings.remoteInstances.ssh.mode.${value}`),
              }))}
              onChange={(mode) => changeRemote({ mode })}
            />
          </Row>
          <Row label={t('settings.remoteInstances.ssh.field.remotePort')}>
            <Port
              label={t('settings.remoteInstances.ssh.field.remotePort')}
              value={remote.preferredPort}
              onChange={(preferredPort) => changeRemote({ preferredPort })}
            />
          </Row>
          {remote.mode === 'managed' && (
            <>
              <Row label={t('settings.remoteInstances.ssh.field.installMethod')}>
                <SettingsSegmentedControl
                  aria-label={t('settings.remoteInstances.ssh.field.installMethod')}
                  value={remote.installMethod}
                  options={(['auto', 'npm', 'bun'] as const).map((value) => ({
                    value,
                    label: value === 'auto' ? t('settings.remoteInstances.page.field.auto') : value,
                  }))}
                  onChange={(installMethod) => changeRemote({ installMethod })}
                />
              </Row>
              <Toggle
                label={t('settings.remoteInstances.ssh.field.upload')}
                isOn={remote.uploadBundleOverSsh}
                onChange={(uploadBundleOverSsh) => changeRemote({ uploadBundleOverSsh })}
              />
              <Toggle
                label={t('settings.remoteInstances.ssh.field.keepRunning')}
                isOn={remote.keepRunning}
                onChange={(keepRunning) => changeRemote({ keepRunning })}
              />
              <Toggle
                label={t('settings.remoteInstances.ssh.field.remoteLan')}
                isOn={remote.bindHost === '0.0.0.0'}
                onChange={(isOn) => changeRemote({ bindHost: isOn ? '0.0.0.0' : '127.0.0.1' })}
              />
            </>
          )}
          <Row label={t('settings.remoteInstances.ssh.field.localPort')}>
            <Port
              label={t('settings.remoteInstances.ssh.field.localPort')}
              value={localForward.preferredLocalPort}
              onChange={(preferredLocalPort) => change({ localForward: { ...localForward, preferredLocalPort } })}
            />
          </Row>
          <Toggle
            label={t('settings.remoteInstances.ssh.field.localLan')}
            isOn={localForward.bindHost === '0.0.0.0'}
            onChange={(isOn) => change({ localForward: { ...localForward, bindHost: isOn ? '0.0.0.0' : '127.0.0.1' } })}
          />
          <Row label={t('settings.remoteInstances.ssh.field.timeout')}>
            <NumberInput
              aria-label={t('settings.remoteInstances.ssh.field.timeout')}
              value={draft.connectionTimeoutSec}
              min={5}
              max={240}
              onValueChange={(connectionTimeoutSec) => change({ connectionTimeoutSec })}
            />
          </Row>
          <Password
            label={t('settings.remoteInstances.ssh.field.sshPassword')}
            setting={auth.sshPassword}
            onChange={(sshPassword) => change({ auth: { ...auth, sshPassword } })}
          />
          <Password
            ref={password}
            label={t('settings.remoteInstances.ssh.field.morvalenPassword')}
            setting={auth.morvalenPassword}
            onChange={(morvalenPassword) => change({ auth: { ...auth, morvalenPassword } })}
          />
          <PortForwards forwards={draft.portForwards} onChange={(portForwards) => change({ portForwards })} />
        </CollapsibleContent>
      </Collapsible>
      {problem && (
        <p role="alert" className="text-ui text-error">
          {t(problem)}
        </p>
      )}
      <div className="flex justify-end gap-2">
        <Button variant="ghost" onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button type="submit" disabled={isBusy || !draft.sshCommand.trim()}>
          {t('settings.common.actions.saveChanges')}
        </Button>
      </div>
    </form>
  )
}

/**
 * Returns the first problem only, or null if the instance may be saved. isInside tells the caller
 * that the field lies in the collapsed part, which must be opened for the person to see it.
 */
function findProblem({ sshCommand, remoteMorvalen: remote, auth }: SshRemoteInstance): { text: TranslationKey; isInside: boolean } | null {
  if (!sshCommand) return { text: 'settings.remoteInstances.page.toast.sshCommandRequired', isInside: false }
  // With 'external' the port is required, though the same field may stay empty for 'managed'.
  // Returning here also skips the password check below, whose network switch isn't shown in this
  // mode.
  if (remote.mode === 'external')
    return remote.preferredPort ? null : { text: 'settings.remoteInstances.page.validation.externalPortRequired', isInside: true }
  const isOpen = remote.bindHost === '0.0.0.0' && !auth.morvalenPassword?.value?.trim()
  return isOpen ? { text: 'settings.remoteInstances.page.validation.remoteLanNeedsPassword', isInside: true } : null
}

/**
 * The id must be that of the input inside, or htmlFor points to nothing.
 */
function Field({ id, label, children }: { id: string; label: string; children: ReactNode }) {
  return (
    <label htmlFor={id} className="flex flex-col gap-1 text-meta text-muted-foreground">
      {label}
      {children}
    </label>
  )
}

/**
 * The label here is a plain span that isn't tied to the control, so each control inside needs an
 * aria-label of its own.
 */
function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex min-h-8 flex-wrap items-center justify-between gap-x-4 gap-y-1 text-ui">
      <span>{label}</span>
      {children}
    </div>
  )
}

function Toggle({ label, isOn, onChange }: { label: string; isOn: boolean; onChange: (isOn: boolean) => void }) {
  return (
    <Row label={label}>
      <ToggleSwitch aria-label={label} checked={isOn} onCheckedChange={onChange} />
    </Row>
  )
}

/**
 * An empty field is reported as undefined, which the form shows as automatic; a number must lie
 * between 1 and 65535.
 */
function Port({ label, value, onChange }: { label: string; value: number | undefined; onChange: (port: number | undefined) => void }) {
  const { t } = useI18n()
  return (
    <NumberInput
      aria-label={label}
      value={value}
      min={1}
      max={65_535}
      emptyLabel={t('settings.remoteInstances.page.field.auto')}
      onValueChange={onChange}
      onClear={() => onChange(undefined)}
    />
  )
}

type PasswordProps = {
  /**
   * Handed on to the secret field, so it is null as long as the password isn't kept.
   */
  ref?: React.Ref<HTMLTextAreaElement>
  label: string
  setting: SshPasswordSetting | undefined
  /**
   * Undefined means that the password isn't kept at all; there is no separate call for removing
   * it.
   */
  onChange: (setting: SshPasswordSetting | undefined) => void
}

/** The shell may note that somebody doesn't want it kept, and would drop what is typed here. */
const isKept = (setting: SshPasswordSetting | undefined): setting is SshPasswordSetting =>
  setting?.enabled === true && setting.store !== 'never'

/** Whoever keeps it here is told how. Otherwise it is asked for each time. */
function Password({ ref, label, setting, onChange }: PasswordProps) {
  const { t } = useI18n()
  // Switching off replaces the whole setting with undefined, so a typed password is gone and
  // switching on again starts empty. Typing spreads the setting first, which keeps enabled and
  // store as they are. A setting with store 'never' shows as off, and switching it on replaces it
  // with one that is kept in the settings.
  return (
    <div className="flex flex-col gap-2">
      <Toggle
        label={t('settings.remoteInstances.ssh.keepPassword', { label })}
        isOn={isKept(setting)}
        onChange={(isOn) => onChange(isOn ? { enabled: true, store: 'settings' } : undefined)}
      />
      {isKept(setting) && (
        <>
          <SecretField
            ref={ref}
            aria-label={label}
            value={setting.value ?? ''}
            onChange={({ target }) => onChange({ ...setting, value: target.value })}
          />
          <p className="text-meta text-muted-foreground">{t('settings.remoteInstances.ssh.plainText')}</p>
        </>
      )}
    </div>
  )
}
