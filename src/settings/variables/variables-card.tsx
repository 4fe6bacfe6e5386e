/*
 * Lists the names of environment variables and lets the user add, replace or remove them. The
 * names are read once on mount; after that each save is answered with the full set, which replaces
 * the one shown. Rows and the form for a new variable share one save function, whose boolean
 * travels back down to the form that holds the typed value: true empties it, false keeps it for
 * another try. Values live only in that form and are never filled in from the server.
 */
import { useEffect, useRef, useState, type FormEvent, type ReactNode } from 'react'
import { isEnvironmentVariableName, longestVariable, variableNames, type VariableNames } from '../../contract/environment-variables'
import { useI18n } from '../../i18n/i18n-provider'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { toast } from '../../ui/toast'
import { RetryRow } from '../../kit/settings/retry-row'
import { SecretField } from '../../kit/settings/secret-field'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'

type VariablesCardProps = {
  /** Of the server's calls for these variables. */
  address: string
  title: string
  description: string
  settingsItem: string
  /** Below the list. `changes`: how many there have been since it was opened. `update` takes what another call has answered. */
  children?: (state: { known: VariableNames; changes: number; update: (known: VariableNames) => void }) => ReactNode
}

/** Environment variables, many of them secrets: only their names come back from the server. Made anew for another address. */
export function VariablesCard({ address, children, ...card }: VariablesCardProps) {
  const { t } = useI18n()
  const [known, setKnown] = useState<VariableNames | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const [changes, setChanges] = useState(0)
  // Its value isn't shown. Counting up only makes the effect below run again.
  const [retries, setRetries] = useState(0)

  useEffect(() => {
    // Answers that come after an unmount or a newer attempt are ignored.
    let isCurrent = true
    callServer(address, variableNames).then(
      (read) => isCurrent && setKnown(read),
      () => isCurrent && setFailed(true),
    )
    return () => {
      isCurrent = false
    }
  }, [address, retries])

  // Adds, replaces or, with null, removes one variable. It never rejects: a failure becomes a
  // toast and false, which the forms rely on.
  async function save(name: string, value: string | null): Promise<boolean> {
    const runtime = captureRuntime()
    try {
      // Only the named variable is sent, so the others needn't be known here. The list changes
      // once the server has answered, not before.
      setKnown(await callServer(address, variableNames, { method: 'PATCH', body: { variables: { [name]: value } } }))
      setChanges((count) => count + 1)
      return true
    } catch (error) {
      const description = describeFailure(error)
      // No message if the runtime has changed meanwhile, since the failure concerns the former
      // one. False is returned all the same.
      if (runtime.isCurrent()) toast.error(t('settings.environment.editor.saveFailed'), { description })
      return false
    }
  }
  const remove = async (name: string) => {
    const isConfirmed = await confirmQuestion.ask({
      title: t('settings.environment.editor.removeQuestion', { name }),
      message: t('settings.environment.editor.removeWarning'),
      action: t('settings.projects.shared.actions.remove'),
      destructive: true,
    })
    // The result isn't needed: after a failure the row is simply still there.
    if (isConfirmed) await save(name, null)
  }

  // Until the names are known there is no form, only the empty card or, after a failure, the row
  // to try again.
  if (!known) {
    const retry = () => {
      // Cleared first, so that the problem disappears while the new attempt runs.
      setFailed(false)
      setRetries((count) => count + 1)
    }
    return (
      <SettingsCard {...card}>
        {hasFailed && <RetryRow problem={t('settings.environment.editor.loadFailed')} onRetry={retry} />}
      </SettingsCard>
    )
  }
  return (
    <SettingsCard {...card}>
      {known.names.map((name) => (
        <VariableRow key={name} name={name} onReplace={(value) => save(name, value)} onRemove={() => void remove(name)} />
      ))}
      <NewVariable names={known.names} onAdd={save} />
      {children?.({ known, changes, update: setKnown })}
    </SettingsCard>
  )
}

type VariableRowProps = { name: string; onReplace: (value: string) => Promise<boolean>; onRemove: () => void }

/**
 * Either a name with its two buttons or the form for a new value. The current value can't be
 * shown, so replacing starts from an empty field.
 */
function VariableRow({ name, onReplace, onRemove }: VariableRowProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const label = (
    <span dir="ltr" className="font-mono text-code wrap-anywhere">
      {name}
    </span>
  )
  if (!isOpen) {
    return (
      <SettingsCardRow label={label}>
        <span className="flex gap-1">
          <Button
            variant="ghost"
            size="sm"
            aria-label={t('settings.environment.editor.replaceAria', { name })}
            onClick={() => setOpen(true)}
          >
            {t('settings.environment.editor.replace')}
          </Button>
          <IconButton icon="delete-bin" label={t('settings.environment.editor.removeAria', { name })} onClick={onRemove} />
        </span>
      </SettingsCardRow>
    )
  }
  return (
    <SettingsCardRow
      label={label}
      footer={
        <ValueForm
          autoFocus
          aria-label={t('settings.environment.editor.newValueAria', { name })}
          action={t('settings.environment.editor.save')}
          onCancel={() => setOpen(false)}
          onSubmit={async (value) => {
            const isDone = await onReplace(value)
            // Closed only once it is saved. After a failure the form stays open with what was
            // typed, which would be lost with it.
            if (isDone) setOpen(false)
            return isDone
          }}
        />
      }
    />
  )
}

type NewVariableProps = { names: readonly string[]; onAdd: (name: string, value: string) => Promise<boolean> }

function NewVariable({ names, onAdd }: NewVariableProps) {
  const { t } = useI18n()
  const [name, setName] = useState('')
  const field = useRef<HTMLInputElement>(null)
  // Checked, compared and saved without outer spaces: " TOKEN " is stored as TOKEN and counts as
  // the TOKEN already listed.
  const trimmed = name.trim()
  const isUsable = isEnvironmentVariableName(trimmed)
  // An empty name is no error to show yet, but it isn't usable either, so submitting still stops
  // below.
  const isInvalid = trimmed !== '' && !isUsable
  return (
    <div className="flex flex-col gap-2 px-3.5 py-2.5">
      <Input
        ref={field}
        dir="ltr"
        aria-label={t('settings.environment.editor.nameAria')}
        aria-invalid={isInvalid}
        placeholder={t('settings.environment.editor.nameAria')}
        value={name}
        className="max-w-72 not-placeholder-shown:font-mono"
        onChange={(event) => setName(event.target.value)}
      />
      {isInvalid && (
        <p role="alert" className="text-meta text-error">
          {t('settings.environment.editor.invalidName')}
        </p>
      )}
      {/* Whatever the name is: a secret that is typed blindly would go into the next field of the page. */}
      <ValueForm
        aria-label={t('settings.environment.editor.valueAria')}
        action={t(names.includes(trimmed) ? 'settings.environment.editor.replace' : 'settings.environment.editor.add')}
        onSubmit={async (value) => {
          // The value stays in its field: false keeps the form from emptying it, and the focus
          // goes to the name that needs mending.
          if (!isUsable) {
            field.current?.focus()
            return false
          }
          const isDone = await onAdd(trimmed, value)
          // The name is emptied here and the value by the form, both only after a save, so that a
          // failed one can be repeated as it stands.
          if (isDone) setName('')
          return isDone
        }}
      />
    </div>
  )
}

type ValueFormProps = {
  action: string
  autoFocus?: boolean
  /**
   * Resolves to true if the value was taken and may be emptied. It must not reject, because the
   * form is enabled again only after it has resolved.
   */
  onSubmit: (value: string) => Promise<boolean>
  onCancel?: () => void
  'aria-label': string
}

/** Of several lines, since keys and certificates are, and not to be read by whoever looks on. */
function ValueForm({ action, onSubmit, onCancel, ...field }: ValueFormProps) {
  const { t } = useI18n()
  const [value, setValue] = useState('')
  const [isBusy, setBusy] = useState(false)
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // Disables the field and the button until the answer is there, so the value can't change or be
    // sent twice meanwhile.
    setBusy(true)
    if (await onSubmit(value)) setValue('')
    setBusy(false)
  }
  return (
    <form data-unsaved={value !== ''} className="flex items-end gap-2" onSubmit={(event) => void submit(event)}>
      <SecretField
        maxLength={longestVariable}
        placeholder={field['aria-label']}
        value={value}
        disabled={isBusy}
        className="grow"
        onChange={(event) => setValue(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return
          // The key would close the whole screen.
          event.stopPropagation()
          // Escape leaves the field instead and keeps what has been typed.
          event.currentTarget.blur()
        }}
        {...field}
      />
      {onCancel && (
        <Button variant="ghost" onClick={onCancel}>
          {t('dialog.common.actions.cancel')}
        </Button>
      )}
      <Button type="submit" variant="outline" disabled={isBusy}>
        {action}
      </Button>
    </form>
  )
}
