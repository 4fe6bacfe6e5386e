/*
 * Shows the workspaces at Linear in a settings card, where the user adds, switches, renews or
 * removes them. The list, its failure and a running browser sign-in come from the Linear store,
 * which is loaded when the card mounts; the card itself only remembers whether the key form is
 * open. Rows and form send their changes through callAboutLinear and keep no copy of the list,
 * just their own busy state and, in the form, the last problem. The form can also hand over to the
 * browser sign-in, which then has a row of its own in the card.
 */
import { type FormEvent, useEffect, useId, useState } from 'react'
import type { LinearWorkspace } from '../../contract/linear'
import { useI18n } from '../../i18n/i18n-provider'
import { SecretField } from '../../kit/settings/secret-field'
import { SettingsCard } from '../../kit/settings/settings-card'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { openExternalLink } from '../../ui/external-link'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { callAboutLinear, cancelLinearSignIn, loadLinear, startLinearSignIn, useLinearStore } from '../linear-workspaces'
import { AccountEntry } from './account-entry'
import { BrowserSignInRow } from './browser-sign-in-row'
import { ConnectButtons } from './connect-buttons'
import { LinearCommentsRow } from './linear-comments-row'
import { linearSections } from './linear-sections'

const keyPage = 'https://linear.app/settings/account/security'

/** The workspaces at Linear, each with its own sign-in. */
export function LinearCard() {
  const { t } = useI18n()
  const { status, failure, signIn } = useLinearStore()
  const [isAdding, setAdding] = useState(false)
  useEffect(() => void loadLinear(), [])
  // A failure in the store goes before a problem that the status carries. Neither hides the
  // workspaces: with at least one in the list, the alert adds that it is outdated.
  const problem = failure ?? status?.problem
  const workspaces = status?.workspaces ?? []
  // A current workspace whose sign-in is no longer valid does not count here. Its row stays, with
  // the hint to sign in again, but the entered sections and the comments row are gone until it is
  // valid.
  const current = workspaces.find((workspace) => workspace.current && workspace.status === 'valid')
  // Each section gets a key of its own id and the workspace's id, so switching workspaces mounts
  // it anew and no state of the former one is carried over.
  const sections = linearSections.useEntries()
  return (
    <SettingsCard
      settingsItem="integrations.linear"
      title={
        <span className="flex items-center gap-2">
          <Icon name="linear" className="size-4" />
          Linear
        </span>
      }
      headerEnd={
        status &&
        !isAdding && (
          <Button variant="outline" size="sm" onClick={() => setAdding(true)}>
            {t('settings.integrations.linear.add')}
          </Button>
        )
      }
    >
      {problem && (
        <p role="alert" className="px-3.5 py-2.5 text-meta text-warning">
          {problem} {workspaces.length > 0 && t('settings.integrations.outdated')}{' '}
          <LinkButton onClick={() => void loadLinear()}>{t('common.tryAgain')}</LinkButton>
        </p>
      )}
      {workspaces.map((workspace) => (
        <WorkspaceRow key={workspace.id} workspace={workspace} isAlone={workspaces.length === 1} onSignIn={() => setAdding(true)} />
      ))}
      {signIn && (
        <BrowserSignInRow signIn={signIn} service="Linear" onCancel={cancelLinearSignIn} onTryAgain={() => void startLinearSignIn()} />
      )}
      {status && workspaces.length === 0 && !signIn && !isAdding && (
        <p className="px-3.5 py-3 text-ui text-muted-foreground">{t('settings.integrations.linear.none')}</p>
      )}
      {!status && !failure && (
        <p className="px-3.5 py-3">
          <Spinner className="size-4 text-muted-foreground" />
        </p>
      )}
      {current && sections.map(({ id, part: Section }) => <Section key={`${id} ${current.id}`} workspaceId={current.id} />)}
      {current && <LinearCommentsRow />}
      {isAdding && <KeyForm offersPage={status?.methods.includes('browser') ?? false} onClose={() => setAdding(false)} />}
    </SettingsCard>
  )
}

type WorkspaceRowProps = {
  workspace: LinearWorkspace
  /**
   * With a single workspace the mark for the current one is left off, as there is nothing to tell
   * it from.
   */
  isAlone: boolean
  /**
   * Opens the same empty key form as the button in the header; the form is not told which
   * workspace asked.
   */
  onSignIn(): void
}

function WorkspaceRow({ workspace: { id, name, user, current, status }, isAlone, onSignIn }: WorkspaceRowProps) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  // Both changes name the workspace in the body and differ in method and path alone. A failure
  // ends as a toast and is not thrown on, so the line that ends the busy state is reached either
  // way and callers need no catch.
  const change = async (method: 'POST' | 'DELETE', path: string) => {
    setBusy(true)
    await callAboutLinear(path, { method, body: { workspaceId: id } }).catch((error: unknown) => toast.error(explainFailure(error)))
    setBusy(false)
  }
  // Nothing is sent until the question is answered with yes. The row is not busy while the
  // question is open, only during the call that follows.
  const remove = async () => {
    const title = t('settings.integrations.account.removeTitle', { account: name })
    const message = t('settings.integrations.account.removeMessage', { host: 'Linear' })
    if (await confirmQuestion.ask({ title, message, action: t('settings.integrations.account.removeAction'), destructive: true }))
      await change('DELETE', '')
  }
  // For the current workspace onUse is null, even if its sign-in is invalid, since activating it
  // again would change nothing.
  return (
    <AccountEntry
      avatarUrl={user.avatarUrl}
      name={user.name}
      label={[name, user.email].filter(Boolean).join(' · ')}
      isCurrent={!isAlone && current}
      problem={status === 'invalid' ? t('settings.integrations.account.invalidHint', { host: 'Linear' }) : null}
      onUse={current ? null : () => void change('POST', '/activate')}
      onSignIn={onSignIn}
      onRemove={() => void remove()}
      isBusy={isBusy}
    />
  )
}

/** `offersPage`: Linear knows this server, and can ask the user on a page of its own. */
function KeyForm({ offersPage, onClose }: { offersPage: boolean; onClose(): void }) {
  const { t } = useI18n()
  // Ties the label to the field, and the field to the text of the problem, also if several forms
  // are on the page.
  const id = useId()
  const [key, setKey] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  // Sends the key and closes the form on success. On failure the form stays open with the key
  // still in it, so that the user can correct it.
  const connect = async (event: FormEvent) => {
    event.preventDefault()
    // The submit button is disabled under the same two conditions; checking them here keeps the
    // rule with the sending. A key of three spaces trims to nothing and is not sent.
    if (isBusy || !key.trim()) return
    setBusy(true)
    setProblem(null)
    try {
      await callAboutLinear('/token', { method: 'POST', body: { token: key.trim() } })
      // Busy is not taken back after success, because closing removes the form along with its
      // state.
      onClose()
    } catch (error) {
      setProblem(explainFailure(error))
      // Without this the field would stay read-only and the buttons disabled after a failure.
      setBusy(false)
    }
  }
  // Unsaved goes by the raw text and hasKey by the trimmed one: two spaces mark the form as
  // unsaved, yet connect stays disabled.
  return (
    <form noValidate data-unsaved={key !== ''} className="flex flex-col gap-3 px-3.5 py-3" onSubmit={(event) => void connect(event)}>
      <div className="flex flex-col gap-1.5">
        <label htmlFor={id} className="text-ui font-medium">
          {t('settings.integrations.linear.key')}
        </label>
        <SecretField
          id={id}
          autoFocus
          value={key}
          readOnly={isBusy}
          aria-invalid={problem !== null}
          aria-describedby={problem ? `${id}-problem` : undefined}
          onChange={(event) => {
            setKey(event.target.value)
            // The problem was about the former key, so the first edit takes it away, and the mark
            // of an invalid field with it.
            setProblem(null)
          }}
        />
        <p className="text-meta text-muted-foreground">
          {t('settings.integrations.linear.keyHint')}{' '}
          <LinkButton onClick={() => void openExternalLink(keyPage)}>
            {t('settings.integrations.add.createToken', { host: 'Linear' })}
          </LinkButton>
        </p>
      </div>
      {problem && (
        <p id={`${id}-problem`} role="alert" className="text-ui text-error wrap-anywhere">
          {problem}
        </p>
      )}
      <ConnectButtons
        otherWay={offersPage ? { label: t('settings.integrations.linear.withPage'), start: () => void startLinearSignIn() } : null}
        isBusy={isBusy}
        hasKey={key.trim() !== ''}
        onClose={onClose}
      />
    </form>
  )
}
