/*
 * Lists the SSH instances as settings rows and lets people add, edit, connect, open and remove
 * them. The instances and their statuses come from the servers object that the parent hands in,
 * and only the state of the open forms is kept here. An action goes to the desktop shell and is
 * followed by a reload, so a row changes when the servers object brings new data and not when a
 * button is pressed.
 */
import { useState } from 'react'
import { NoteRow } from '../../kit/settings/note-row'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { useI18n } from '../../i18n/i18n-provider'
import { randomId } from '../../lib/random-id'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { toast } from '../../ui/toast'
import { describeSsh } from '../servers/server-status'
import { StatusDot } from '../servers/status-dot'
import type { Servers } from '../servers/use-servers'
import { useOpener } from '../use-opener'
import { connectSshInstance, disconnectSshInstance, openSshInstance, removeSshInstance } from './ssh-connections'
import { SshEditor } from './ssh-editor'
import { classifySshError, nameOfSshInstance, parseSshRemoteInstance, type SshRemoteInstance } from './ssh-instance'

/**
 * The parser can return nothing, so it is given a plain 'ssh' to get a whole instance with its
 * other fields filled in. The command is blanked afterwards, so the editor opens with an empty
 * field and can't be saved until something is typed. Each call makes a new id.
 */
const newInstance = (): SshRemoteInstance => ({ ...parseSshRemoteInstance({ id: randomId(), sshCommand: 'ssh' })!, sshCommand: '' })

/** Machines that people reach over SSH: Morvalen starts a server there by itself. */
export function SshCard({ servers }: { servers: Servers }) {
  const { t } = useI18n()
  // The instance being added, or null when no form is open. It isn't in the list until the editor
  // has saved it and reloaded. The add button is hidden meanwhile, so there is one new instance at
  // a time.
  const [added, setAdded] = useState<SshRemoteInstance | null>(null)
  const { opener, returnFocus } = useOpener()
  // Runs after cancelling and after saving alike. The add button isn't rendered while the form is
  // open; clearing the state brings it back to take the focus.
  const close = () => {
    setAdded(null)
    returnFocus()
  }
  return (
    <SettingsCard
      title={t('settings.remoteInstances.ssh.title')}
      description={t('settings.remoteInstances.ssh.description')}
      settingsItem="remote-instances.ssh"
      headerEnd={
        !added && (
          <Button ref={opener} variant="outline" size="sm" onClick={() => setAdded(newInstance())}>
            {t('settings.remoteInstances.ssh.add')}
          </Button>
        )
      }
    >
      {added && (
        <div className="px-3.5 py-3">
          <SshEditor instance={added} onClose={close} onSaved={servers.reload} />
        </div>
      )}
      {servers.ssh.map((instance) => (
        <SshRow key={instance.id} instance={instance} servers={servers} />
      ))}
      {servers.ssh.length === 0 && !added && <NoteRow text={t('settings.remoteInstances.ssh.empty')} />}
    </SettingsCard>
  )
}

function SshRow({ instance, servers }: { instance: SshRemoteInstance; servers: Servers }) {
  const { t } = useI18n()
  // Kept for each row, so several forms can be open at once. Rows are keyed by id, so a reload
  // leaves an open form and its draft in place.
  const [isEditing, setEditing] = useState(false)
  const { opener, returnFocus } = useOpener()
  const closeForm = () => {
    setEditing(false)
    returnFocus()
  }
  const { id } = instance
  const name = nameOfSshInstance(instance)
  // Undefined while no status is known for this id. The row then counts as 'idle' and offers to
  // connect.
  const status = servers.statuses.find((known) => known.id === id)
  const { tone, text } = describeSsh(t, status)
  const phase = status?.phase ?? 'idle'
  // Every other phase offers to disconnect, not just 'ready', so a connection that is still being
  // made can be broken off too.
  const isOff = phase === 'idle' || phase === 'error'
  // A known kind of error gets a translated hint; without one the row shows the shell's own
  // detail.
  const hint = classifySshError(status?.detail)

  const run = (action: Promise<unknown>, failed: 'connectFailed' | 'disconnectFailed' | 'openFailed' | 'removeFailed') => {
    // The failure handler is the second argument of then, so the toast speaks of the action alone:
    // a reload that fails isn't reported as, say, connectFailed.
    action.then(servers.reload, (error: unknown) => toast.failure(t(`settings.remoteInstances.ssh.toast.${failed}`, { name }), error))
  }
  const remove = async () => {
    const isMeant = await confirmQuestion.ask({
      title: t('settings.remoteInstances.direct.remove.question', { label: name }),
      message: t('settings.remoteInstances.ssh.removeMessage'),
      action: t('settings.common.actions.delete'),
      destructive: true,
    })
    // Nothing is sent to the shell unless the question was answered with yes.
    if (isMeant) run(removeSshInstance(id), 'removeFailed')
  }
  return (
    <SettingsCardRow
      label={
        <span className="flex items-center gap-2">
          <StatusDot tone={tone} />
          <bdi className="truncate">{name}</bdi>
        </span>
      }
      description={
        <span className="block ps-4 wrap-anywhere">
          {text}
          {status?.localUrl && phase === 'ready' && (
            <>
              {' '}
              · <bdi dir="ltr">{status.localUrl}</bdi>
            </>
          )}
          {phase === 'error' && (
            <span role="alert" className="block text-error">
              {hint ? t(`settings.remoteInstances.ssh.hint.${hint}`) : status?.detail}
            </span>
          )}
        </span>
      }
      footer={isEditing && <SshEditor instance={instance} onClose={closeForm} onSaved={servers.reload} />}
    >
      <span className="flex items-center gap-1">
        {phase === 'ready' && (
          <Button variant="outline" size="sm" onClick={() => run(openSshInstance(id), 'openFailed')}>
            {t('settings.remoteInstances.ssh.open')}
          </Button>
        )}
        {isOff ? (
          <Button variant="outline" size="sm" onClick={() => run(connectSshInstance(id), 'connectFailed')}>
            {t('settings.remoteInstances.ssh.connect')}
          </Button>
        ) : (
          <Button variant="outline" size="sm" onClick={() => run(disconnectSshInstance(id), 'disconnectFailed')}>
            {t('settings.remoteInstances.ssh.disconnect')}
          </Button>
        )}
        <IconButton
          ref={opener}
          icon="pencil"
          label={t('settings.remoteInstances.direct.editAria', { label: name })}
          onClick={() => setEditing(!isEditing)}
        />
        <IconButton
          icon="delete-bin"
          label={t('settings.remoteInstances.direct.removeAria', { label: name })}
          onClick={() => void remove()}
        />
      </span>
    </SettingsCardRow>
  )
}
