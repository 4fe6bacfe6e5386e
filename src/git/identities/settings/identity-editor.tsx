/*
 * Shows the dialog in which an identity is created or changed. The dialog decides when it may
 * close, while the form inside holds the draft and saves it. They share a ref to the form element:
 * the form notes in `data-unsaved` whether the draft differs from its start, and the dialog reads
 * that before it closes. Submitting runs findProblem, identityOf and saveIdentity in that order,
 * and a failure leaves the form open with everything that was typed.
 */
import { useId, useRef, useState, type FormEvent, type ReactNode, type RefObject } from 'react'
import type { GitIdentity } from '../../../contract/git-identities'
import { useI18n } from '../../../i18n/i18n-provider'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { explainFailure } from '../../../sessions/describe-failure'
import { useUIStore } from '../../../shell/ui-store'
import { mayLoseText } from '../../../shell/unsaved-forms'
import { Button } from '../../../ui/button'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../../ui/dialogs/dialog'
import { Input } from '../../../ui/input'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { Spinner } from '../../../ui/spinner'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { useLastShown } from '../../../ui/use-last-shown'
import { saveIdentity } from '../identities-state'
import { AccountPicker } from './account-picker'
import { AppearanceButton } from './identity-appearance'
import { draftOf, findProblem, identityOf, isChanged, type IdentityDraft } from './identity-draft'
import { SshKeyPicker } from './ssh-key-picker'

/** `identity` null: a new one. */
export type IdentityEditing = { identity: GitIdentity | null }

type IdentityEditorDialogProps = {
  /** Null: closed. */
  editing: IdentityEditing | null
  /** Answers whether it is gone: people are asked first. */
  onDelete: (identity: GitIdentity) => Promise<boolean>
  /**
   * Called after a save, a deletion, Cancel, or a close that mayLoseText allowed. The dialog stays
   * open until the owner sets `editing` to null.
   */
  onClose: () => void
}

export function IdentityEditorDialog({ editing, onDelete, onClose }: IdentityEditorDialogProps) {
  const { t } = useI18n()
  // IdentityForm attaches it. While no form is mounted it is null, which counts as nothing
  // unsaved.
  const form = useRef<HTMLFormElement>(null)
  // The title and the form go by `shown`, because `editing` is already null when the dialog
  // closes. Whether it is open goes by `editing` itself.
  const shown = useLastShown(editing)
  // Answers whether it closed. The attribute is read through a function, so it is the form's state
  // at the time of asking, and it is compared with 'true' because data attributes are strings.
  const close = async (): Promise<boolean> => {
    if (!(await mayLoseText(() => form.current?.dataset.unsaved === 'true'))) return false
    onClose()
    return true
  }
  const connectAccount = async () => {
    // Moves to the other settings page only after a real close, or text that the user chose to
    // keep would be lost.
    if (await close()) useUIStore.getState().setSettingsPage('integrations')
  }
  // Requests to close go through close() and change nothing by themselves. The key gives another
  // identity a fresh form, since IdentityForm reads `identity` into its state only when it mounts.
  return (
    <Dialog open={editing !== null} onOpenChange={(isOpen) => !isOpen && void close()}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>
            {t(shown?.identity ? 'settings.gitIdentities.editor.title.editIdentity' : 'settings.gitIdentities.editor.title.newIdentity')}
          </DialogTitle>
        </DialogHeader>
        {shown && (
          <IdentityForm
            key={shown.identity?.id}
            formRef={form}
            identity={shown.identity}
            onDelete={onDelete}
            onClose={onClose}
            onConnectAccount={() => void connectAccount()}
          />
        )}
      </DialogContent>
    </Dialog>
  )
}

/**
 * The order is that of the segments. Each value is also part of two translation keys, its label
 * and its hint, so a new one needs both texts.
 */
const transports = ['system', 'ssh', 'account', 'anonymous'] as const

type IdentityFormProps = IdentityEditing &
  Pick<IdentityEditorDialogProps, 'onDelete' | 'onClose'> & {
    /**
     * Owned by the dialog, which reads `data-unsaved` through it.
     */
    formRef: RefObject<HTMLFormElement | null>
    onConnectAccount: () => void
  }

function IdentityForm({ identity, formRef, onDelete, onClose, onConnectAccount }: IdentityFormProps) {
  const { t } = useI18n()
  // Prefix for the ids of the controls. What follows it is the name that findProblem uses, so a
  // problem leads straight to its control.
  const id = useId()
  // What was typed stays, whatever becomes of the list behind it.
  const [initial] = useState(() => draftOf(identity))
  // Taken once when the form opens, so that save can tell whether the runtime is still the one the
  // identity was opened in.
  const [runtime] = useState(captureRuntime)
  const [draft, setDraft] = useState(initial)
  // Problems stay hidden until the first attempt to save. From then on they are worked out at
  // every render, so the message moves to the next field as soon as one is filled in.
  const [isTried, setTried] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const [failure, setFailure] = useState<string | null>(null)
  const problem = isTried ? findProblem(draft) : null
  // Merges into the latest draft rather than the rendered one, so two changes in a row don't undo
  // each other.
  const change = (part: Partial<IdentityDraft>) => setDraft((known) => ({ ...known, ...part }))

  const save = async (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault()
    setTried(true)
    // identityOf makes a new id at each call for a new identity, so a second submit during a save
    // could store it twice.
    if (isSaving) return
    // Asked anew, because `problem` still comes from the render before setTried and is null at the
    // first attempt.
    const open = findProblem(draft)
    if (open) return document.getElementById(`${id}${open}`)?.focus()
    setSaving(true)
    setFailure(null)
    try {
      // Stands inside the try, so a runtime that has changed is reported like any other failure
      // and nothing is saved.
      runtime.assertCurrent()
      await saveIdentity(identityOf(draft, identity))
      // Saving isn't switched off after a success: the controls stay disabled until the form is
      // gone. Only a failure enables them again.
      onClose()
    } catch (error) {
      setFailure(explainFailure(error))
      setSaving(false)
    }
  }
  // Takes the problem's name, whereas textOf takes the draft's key. They differ for the email:
  // 'emailAddress' here, 'userEmail' there. Undefined leaves the attribute out altogether.
  const fieldOf = (field: NonNullable<typeof problem>) => ({
    id: `${id}${field}`,
    'aria-invalid': problem === field || undefined,
    'aria-describedby': problem === field ? `${id}problem` : undefined,
  })
  const textOf = (field: 'userName' | 'userEmail' | 'signingKey') => ({
    value: draft[field],
    onChange: (event: { target: { value: string } }) => change({ [field]: event.target.value }),
  })
  const { transport } = draft
  // `noValidate` leaves the checks to findProblem, so the browser's own messages don't get in
  // first. The fieldset disables the fields during a save, but the footer lies outside it and its
  // buttons do so themselves. The account can be picked for every transport and is required only
  // for 'account'. A problem in the draft is shown ahead of an earlier failure to save.
  return (
    <form
      ref={formRef}
      noValidate
      data-unsaved={isChanged(initial, draft)}
      className="flex flex-col gap-4"
      onSubmit={(event) => void save(event)}
    >
      <fieldset disabled={isSaving} className="contents">
        <div className="flex gap-2">
          <AppearanceButton look={draft} onChange={change} />
          <Input
            dir="auto"
            aria-label={t('settings.gitIdentities.editor.field.profileName')}
            placeholder={draft.userName.trim() || t('settings.gitIdentities.editor.field.profileNamePlaceholder')}
            value={draft.name}
            onChange={(event) => change({ name: event.target.value })}
          />
        </div>
        <div className="flex flex-col gap-1.5">
          <div className="grid gap-3 sm:grid-cols-2">
            <Field id={`${id}userName`} label={t('settings.gitIdentities.editor.field.userName')}>
              <Input {...fieldOf('userName')} {...textOf('userName')} dir="auto" autoComplete="name" />
            </Field>
            <Field id={`${id}emailAddress`} label={t('settings.gitIdentities.editor.field.emailAddress')}>
              <Input {...fieldOf('emailAddress')} {...textOf('userEmail')} type="email" dir="ltr" autoComplete="email" />
            </Field>
          </div>
          <p className="text-meta text-muted-foreground">{t('settings.gitIdentities.editor.field.authorHint')}</p>
        </div>
        <Field label={t('settings.gitIdentities.editor.auth.label')} hint={t(`settings.gitIdentities.editor.auth.${transport}Hint`)}>
          <SettingsSegmentedControl
            aria-label={t('settings.gitIdentities.editor.auth.label')}
            value={transport}
            options={transports.map((value) => ({ value, label: t(`settings.gitIdentities.editor.auth.${value}`) }))}
            onChange={(next) => change({ transport: next })}
          />
        </Field>
        {transport === 'ssh' && (
          <Field id={`${id}sshKey`} label={t('settings.sourceControl.ssh.title')}>
            <SshKeyPicker
              id={`${id}sshKey`}
              value={draft.sshCredentialId}
              isInvalid={problem === 'sshKey'}
              describedBy={problem === 'sshKey' ? `${id}problem` : undefined}
              onChange={(sshCredentialId) => change({ sshCredentialId })}
            />
          </Field>
        )}
        <Field
          id={`${id}account`}
          label={t('settings.gitIdentities.editor.field.account')}
          hint={t('settings.gitIdentities.editor.field.writesAs')}
        >
          <AccountPicker
            id={`${id}account`}
            value={draft.account}
            isInvalid={problem === 'account'}
            isOptional={transport !== 'account'}
            onChange={(account) => change({ account })}
            onConnect={onConnectAccount}
          />
        </Field>
        <div className="flex items-center justify-between gap-4">
          <Field
            id={`${id}sign`}
            label={t('settings.gitIdentities.editor.field.signCommits')}
            hint={t('settings.gitIdentities.editor.field.signCommitsHint')}
          />
          <ToggleSwitch id={`${id}sign`} checked={draft.signCommits} onCheckedChange={(signCommits) => change({ signCommits })} />
        </div>
        {draft.signCommits && (
          <Field
            id={`${id}signingKey`}
            label={t('settings.gitIdentities.editor.field.signingKey')}
            hint={t('settings.gitIdentities.editor.field.signingKeyHint')}
          >
            <Input {...fieldOf('signingKey')} {...textOf('signingKey')} dir="ltr" className="font-mono text-code" />
          </Field>
        )}
      </fieldset>
      {(problem || failure) && (
        <p id={`${id}problem`} role="alert" className="text-ui text-error wrap-anywhere">
          {problem ? t(`settings.gitIdentities.editor.problem.${problem}`) : failure}
        </p>
      )}
      <DialogFooter>
        {identity && (
          <Button
            variant="destructive"
            className="sm:me-auto"
            disabled={isSaving}
            onClick={() => void onDelete(identity).then((isGone) => isGone && onClose())}
          >
            {t('settings.gitIdentities.page.actions.delete')}
          </Button>
        )}
        <Button variant="outline" disabled={isSaving} onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button type="submit" disabled={isSaving}>
          {isSaving && <Spinner />}
          {t(identity ? 'settings.gitIdentities.editor.actions.save' : 'settings.gitIdentities.editor.actions.create')}
        </Button>
      </DialogFooter>
    </form>
  )
}

/** `id` is that of its control. */
function Field({ id, label, hint, children }: { id?: string; label: string; hint?: string; children?: ReactNode }) {
  // Without an id there is no control for a label to point to, so the text is a plain span. The
  // segmented control is such a case and carries its own aria-label. Children may be missing too,
  // as for the signing switch, which stands beside its field.
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      {id ? (
        <label htmlFor={id} className="text-ui font-medium">
          {label}
        </label>
      ) : (
        <span className="text-ui font-medium">{label}</span>
      )}
      {children}
      {hint && <p className="text-meta text-muted-foreground">{hint}</p>}
    </div>
  )
}
