/*
 * Turns an identity into the draft that a form edits, and back. The form calls draftOf when it
 * opens, isChanged and findProblem while it is edited, and identityOf only once findProblem
 * answers null.
 */
import type { GitIdentity } from '../../../contract/git-identities'
import { isSameContent } from '../../../sync/same-content'
import { newIdentityLook } from '../identity-looks'

/** What the form holds. A key that its way to sign in doesn't use is kept until it is saved. */
export type IdentityDraft = Omit<GitIdentity, 'id' | 'signingKey'> & { signingKey: string }

/**
 * With 'system' and no signing, a new identity lacks just a user name and an email address.
 */
const empty: IdentityDraft = {
  name: '',
  userName: '',
  userEmail: '',
  transport: 'system',
  account: null,
  sshCredentialId: null,
  signCommits: false,
  signingKey: '',
  ...newIdentityLook,
}

export function draftOf(identity: GitIdentity | null): IdentityDraft {
  if (!identity) return empty
  const { id: _id, signingKey, ...fields } = identity
  // A text field needs a string, so null becomes empty text here and identityOf turns it back into
  // null.
  return { ...fields, signingKey: signingKey ?? '' }
}

export function isChanged(initial: IdentityDraft, draft: IdentityDraft): boolean {
  return !isSameContent(initial, draft)
}

/** The first field that keeps it from being saved. */
export function findProblem(draft: IdentityDraft): 'userName' | 'emailAddress' | 'sshKey' | 'account' | 'signingKey' | null {
  // The order is that of the fields in the form, so the topmost problem is the one reported.
  if (!draft.userName.trim()) return 'userName'
  if (!draft.userEmail.trim()) return 'emailAddress'
  if (draft.transport === 'ssh' && !draft.sshCredentialId) return 'sshKey'
  if (draft.transport === 'account' && !draft.account) return 'account'
  return draft.signCommits && !draft.signingKey.trim() ? 'signingKey' : null
}

export function identityOf(draft: IdentityDraft, former: GitIdentity | null): GitIdentity {
  const { name, userName, userEmail, transport, sshCredentialId, signingKey } = draft
  // The overrides must follow the spread. A blank name falls back to the user name: '  ' with '
  // dev ' is saved as 'dev'. The account is kept whatever the transport, the ssh key only for
  // 'ssh'.
  return {
    ...draft,
    id: former?.id ?? `profile-${Date.now()}-${Math.random().toString(36).slice(2, 9)}`,
    name: name.trim() || userName.trim(),
    userName: userName.trim(),
    userEmail: userEmail.trim(),
    sshCredentialId: transport === 'ssh' ? sshCredentialId : null,
    signingKey: signingKey.trim() || null,
  }
}
