/*
 * Builds the git page of the settings: the identities with their editor, then the card of git
 * preferences. The list is read from the identities store, which loading and removing update, so
 * no copy is kept here. The local state holds only what the editor is open for. Removal runs
 * through one function for both the rows and the editor, which asks first and reports failures
 * itself.
 */
import { useEffect, useState } from 'react'
import { globalIdentityId, type GitIdentity } from '../../../contract/git-identities'
import { useI18n } from '../../../i18n/i18n-provider'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PageProblem } from '../../../kit/settings/page-problem'
import { SettingsCard } from '../../../kit/settings/settings-card'
import { PreferenceCard } from '../../../kit/preferences/preference-card'
import { useSetting } from '../../../kit/preferences/setting-values'
import { useAccountsStore, useHostAccounts } from '../../../accounts/accounts-store'
import { Button } from '../../../ui/button'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { Spinner } from '../../../ui/spinner'
import { toast } from '../../../ui/toast'
import { useGitIdentitiesStore } from '../git-identities-store'
import { loadIdentities, removeIdentity } from '../identities-state'
import { isAccountGone } from '../identity-fit'
import { gitPreferences } from './git-preferences'
import { GitmojiRow } from './gitmoji-row'
import { isIdentityComplete } from './identity-completeness'
import { IdentityEditorDialog, type IdentityEditing } from './identity-editor'
import { GlobalIdentityRow, IdentityRow } from './identity-row'
import { IgnoredFilesRow } from './ignored-files-row'

/**
 * Keyed by the ids of preferences. Made once outside the component, so each render passes the same
 * elements.
 */
const own = { 'git.gitmoji': <GitmojiRow key="gitmoji" />, 'git.gitignored-files': <IgnoredFilesRow key="ignored" /> }

/** Who commits, and how the git panel shows it. */
export function GitIdentitiesPage() {
  const { t } = useI18n()
  return (
    <SettingsPageFrame title={t('settings.page.git.title')} showSaveStatus>
      <Identities />
      <PreferenceCard section={gitPreferences} own={own} />
    </SettingsPageFrame>
  )
}

function Identities() {
  const { t } = useI18n()
  const { known, failure } = useGitIdentitiesStore()
  // Taken apart from `hosts`, because accounts from an earlier read may still be there after a
  // failure.
  const { failure: accountsFailure } = useHostAccounts()
  const hosts = useAccountsStore((state) => state.hosts)
  // Three cases: null is closed, { identity: null } starts a new one, and { identity } edits that
  // one.
  const [editing, setEditing] = useState<IdentityEditing | null>(null)
  // The machine's own row counts as the default when nothing is set, and also when
  // globalIdentityId is.
  const [defaultId, setDefaultId] = useSetting('defaultGitIdentityId')
  useEffect(() => void loadIdentities(), [])

  // Resolves to true only after the identity was removed. Declining and failing both give false,
  // so the editor can tell whether it is gone; the rows ignore the answer.
  const remove = async (identity: GitIdentity): Promise<boolean> => {
    const title = t('settings.gitIdentities.page.deleteDialog.title', { name: identity.name })
    const message = t('settings.gitIdentities.page.deleteDialog.description')
    if (!(await confirmQuestion.ask({ title, message, action: t('settings.common.actions.delete'), destructive: true }))) return false
    // The rejection is turned into a toast and false, so callers need no catch of their own for
    // it.
    return removeIdentity(identity.id).then(
      () => true,
      (error: Error) => {
        toast.failure(t('settings.gitIdentities.page.toast.deleteProfileFailed', { name: identity.name }), error)
        return false
      },
    )
  }
  // Being incomplete goes first, so an identity with both problems shows only that one.
  const problemOf = (identity: GitIdentity) => {
    if (!isIdentityComplete(identity)) return t('settings.gitIdentities.page.incomplete')
    // After a failed read of the accounts null is passed, for which isAccountGone answers false.
    // Otherwise old data could mark an account as gone.
    return isAccountGone(identity, accountsFailure ? null : hosts) ? t('settings.gitIdentities.page.accountGone') : null
  }
  // Disabled until the list was read once; a later failure leaves it enabled, as `known` stays.
  const newButton = (
    <Button variant="outline" size="sm" disabled={!known} onClick={() => setEditing({ identity: null })}>
      {t('settings.gitIdentities.page.new')}
    </Button>
  )
  // The problem and the list can show together when a reload fails. The spinner is for the first
  // read only, and the text for an empty list needs a finished read, so it doesn't flash up while
  // loading.
  return (
    <>
      {failure && <PageProblem text={failure} onRetry={loadIdentities} />}
      <SettingsCard
        title={t('settings.gitIdentities.page.section.title')}
        description={t('settings.gitIdentities.page.section.description')}
        settingsItem="git.identities"
        headerEnd={newButton}
      >
        {!known && !failure && (
          // As high as what most people have here: the switches below are in reach already.
          <p className="min-h-26 px-3.5 py-3 @max-md:min-h-30">
            <Spinner className="size-4 text-muted-foreground" />
          </p>
        )}
        {known && <GlobalIdentityRow author={known.global} isDefault={!defaultId || defaultId === globalIdentityId} />}
        {known?.identities.map((identity) => (
          <IdentityRow
            key={identity.id}
            identity={identity}
            problem={problemOf(identity)}
            isDefault={identity.id === defaultId}
            onEdit={() => setEditing({ identity })}
            onToggleDefault={() => setDefaultId(identity.id === defaultId ? '' : identity.id)}
            onDelete={() => void remove(identity)}
          />
        ))}
        {known?.identities.length === 0 && (
          <p className="px-3.5 py-3 text-ui text-muted-foreground">{t('settings.gitIdentities.page.empty')}</p>
        )}
      </SettingsCard>
      <IdentityEditorDialog editing={editing} onDelete={remove} onClose={() => setEditing(null)} />
    </>
  )
}
