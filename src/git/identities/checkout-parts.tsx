/*
 * Lists the parts of a checkout that are fetched separately, each with the identity that signs in
 * for it, and offers to fetch what is missing. The parts are read from the server, while the
 * choices come in with the binding and are matched to them by kind and endpoint. Fetching runs as
 * a transfer in the shared store; its state comes back from there and makes the list be read
 * again.
 */
import { useEffect, useState } from 'react'
import type { CheckoutPart, CheckoutParts as Parts } from '../../contract/git-parts'
import type { BindingRead } from '../../contract/source-control'
import { useI18n } from '../../i18n/i18n-provider'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { isTransferring, runTransfer } from '../network/run-transfer'
import { useTransfersStore } from '../network/transfers-store'
import { useGitStore } from '../state/git-store'
import { findPrimaryRemote } from './choose-identity'
import { getCheckoutParts, putPartIdentity } from './identities-api'
import { hostNameOf } from './remote-addresses'
import { SignInRow, type SignIn } from './sign-in-row'

/** Where nobody has chosen, it is signed in to as to a remote at the same host. */
function signInBeside({ endpoint }: CheckoutPart, { remotes }: BindingRead): SignIn {
  // Only the hosts are compared, since a part has another path than the remote even on the same
  // server.
  const host = hostNameOf(endpoint.displayUrl)
  // A remote that merely inherits its sign-in, or whose sign-in isn't ready, is no model for the
  // part.
  const isBeside = ({ inherited, readiness, fetch }: BindingRead['remotes'][number]) =>
    !inherited && readiness === 'ready' && hostNameOf(fetch.displayUrl) === host
  // The first match wins. Without one the row shows the machine's own sign-in, as inherited.
  return remotes.find(isBeside) ?? { mode: 'system', inherited: true }
}

type CheckoutPartsProps = {
  directory: string
  binding: BindingRead
  /** The git panel tells how far it is. */
  onFetch: () => void
}

/** Submodules and large files, which may lie on other servers. Draws nothing where there are none. */
export function CheckoutParts({ directory, binding, onFetch }: CheckoutPartsProps) {
  const { t } = useI18n()
  // Null until the first answer, and still null if that read fails; in both cases nothing is
  // drawn.
  const [parts, setParts] = useState<Parts | null>(null)
  const tracking = useGitStore((store) => store.directories.get(directory)?.status?.tracking ?? null)
  const transfer = useTransfersStore((state) => state.transfers.get(directory))
  // Undefined without a transfer. It is a dependency of the effect below, so the missing counts
  // are read again whenever a transfer moves on to another state.
  const state = transfer?.transfer?.state
  useEffect(() => {
    let isCurrent = true
    // What can't be read here says so in the git panel.
    getCheckoutParts(directory).then(
      (read) => isCurrent && setParts(read),
      () => {},
    )
    // An answer that arrives after the directory or the state has changed is dropped, so it can't
    // overwrite the newer one.
    return () => {
      isCurrent = false
    }
  }, [directory, state])
  // Has to stay below the hooks, which must run in the same order on every drawing.
  if (!parts || parts.parts.length === 0) return null

  // Only compared with zero, to decide whether there is anything to fetch. Each row shows its own
  // count.
  const missing = parts.parts.reduce((sum, part) => sum + part.missing, 0)
  // Where its address, which is shown here, was taken from.
  const remote = findPrimaryRemote(binding.remotes, tracking)
  // Both are needed: a checkout without large files gets no warning, even if the server couldn't
  // fetch them.
  const isLargeStuck = !parts.canFetchLarge && parts.parts.some(({ kind }) => kind === 'lfs')
  const fetchMissing = () => {
    // Null only if the repository has no remotes. The button isn't drawn then either.
    if (!remote) return
    // Not awaited, so that onFetch can hand over to the git panel at once. The result arrives here
    // through the transfer's state.
    void runTransfer(directory, { operation: 'hydrate', from: { remote: remote.name, endpoint: remote.fetch } })
    onFetch()
  }
  return (
    <section className="flex flex-col gap-1.5">
      <h3 className="font-medium">{t('gitView.hydration.title')}</h3>
      <ul className="divide-y divide-border rounded-lg border">
        {parts.parts.map((part) => {
          // The path isn't compared, so parts of one kind at the same endpoint share one choice,
          // and choosing for one of them shows at the others.
          const chosen = binding.auxiliary.find(
            ({ kind, endpoint }) => kind === part.kind && endpoint.fingerprint === part.endpoint.fingerprint,
          )
          // A chosen identity goes before the one derived from the remotes, and only it can be
          // released or be gone. Releasing puts null in its place. The part for large files may
          // have no path and then gets a translated name.
          return (
            <SignInRow
              key={`${part.kind} ${part.path}`}
              directory={directory}
              name={part.path ?? t('gitView.hydration.kind.lfs')}
              addresses={[part.endpoint.displayUrl]}
              signIn={chosen ?? signInBeside(part, binding)}
              problem={chosen && chosen.readiness !== 'ready' ? t('gitView.remotes.gone') : undefined}
              bind={(identityId) => putPartIdentity(directory, identityId, part)}
              release={chosen && (() => putPartIdentity(directory, null, part))}
            >
              {part.missing > 0 && <StatusBadge tone="warning">{t('gitView.hydration.missing', { count: part.missing })}</StatusBadge>}
            </SignInRow>
          )
        })}
      </ul>
      {isLargeStuck && (
        <p role="alert" className="text-meta text-warning">
          {t('gitView.hydration.lfsMissing')}
        </p>
      )}
      {missing > 0 && remote && (
        <Button variant="outline" size="sm" className="self-start" disabled={isTransferring(directory)} onClick={fetchMissing}>
          {t('gitView.hydration.retry')}
        </Button>
      )}
    </section>
  )
}
