/*
 * Lets the user widen what one space may reach and which keys it holds, and shows the connections
 * that were refused to it. SpaceAccess has one error line for domain requests, and its allow
 * function serves the domain field, the refused connections and the key rows. Each ProviderKey
 * keeps its own form, busy state and error. The domains and grants shown come from the space prop,
 * not from replies, so a successful change is followed by refreshSpaces. Unless the space is
 * running, domains can't be added and closed key rows can't be opened.
 */
import { type FormEvent, useCallback, useEffect, useRef, useState } from 'react'
import { z } from 'zod'
import { allowlistDomain, networkJournal, type SpaceEntry, spaceGrant } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { callServer } from '../../runtime/call-server'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { IconButton } from '../../ui/icon-button'
import { Spinner } from '../../ui/spinner'
import { allowedSpaceActions } from '../state/allowed-actions'
import { closeSpaceDialog, refreshSpaces, useSpacesStore } from '../state/spaces-store'
import { type BlockedConnection, formatJournalTime, groupBlockedConnections } from './blocked-connections'
import { DomainList } from './domain-list'
import { KeyField } from './key-field'
import { KeyProviderProblem } from './key-provider-problem'
import { isKeyComplete, type KeyChoice, type KeyProvider, listKeySources, toGrantRequest, useKeyProviders } from './provider-keys'
import { SpaceAccounts } from './space-accounts'
import { StartButton } from './start-button'
import { useRead } from '../../kit/use-read'

/** A journal may be long. */
const mostRows = 200

/** Which domains and keys a space has, what was refused to it, and more of both. */
export function SpaceAccess({ space, provider: wanted }: { space: SpaceEntry; /** Whose key is wanted. */ provider?: string }) {
  const { t } = useI18n()
  const keyProviders = useKeyProviders(space.projectFolder.path)
  const [error, setError] = useState<string | null>(null)
  const [typedDomains, setTypedDomains] = useState('')
  const isRunning = space.state === 'running'
  const { network } = space
  // Domains are sent one after another, and the first refusal ends the loop. With a, b and c where
  // b is refused, a has gone through and c is never sent. The refresh follows in both cases, so
  // that the list shows what did get through.
  const allow = async (domains: readonly string[]) => {
    setError(null)
    try {
      for (const domain of domains) {
        await callServer(`/api/spaces/${space.id}/domains`, z.null(), { method: 'POST', body: { domain } })
      }
    } catch (refusal) {
      // Lands under the domains section, also when the call came from a refused connection or a
      // key row.
      setError(explainFailure(refusal))
    }
    await refreshSpaces()
  }
  const decline = async (domain: string) => {
    setError(null)
    // The failure is caught on the call itself, so the refresh below still runs.
    await callServer(`/api/spaces/${space.id}/domains/decline`, z.null(), { method: 'POST', body: { domain } }).catch((refusal: unknown) =>
      setError(explainFailure(refusal)),
    )
    await refreshSpaces()
  }
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t('spaces.access.title', { name: space.name })}</DialogTitle>
      </DialogHeader>
      {!isRunning && <NotRunning space={space} />}
      <section className="flex flex-col gap-2">
        <h3 className="font-medium">{t('spaces.access.domains')}</h3>
        {network?.mode === 'open' && <p className="text-muted-foreground">{t('spaces.access.open')}</p>}
        {network?.mode === 'allowlist' && (
          <>
            <DomainList
              domains={network.domains}
              addLabel={t('spaces.access.allow')}
              isDisabled={!isRunning}
              onAdd={(domains) => void allow(domains)}
              text={typedDomains}
              onType={setTypedDomains}
            />
            <p className="text-meta text-muted-foreground">{t('spaces.access.lasting')}</p>
          </>
        )}
        {error && (
          <p role="alert" className="text-error">
            {error}
          </p>
        )}
      </section>
      {isRunning && (
        <BlockedConnections space={space} onAllow={(domain) => void allow([domain])} onDecline={(domain) => void decline(domain)} />
      )}
      <section className="flex flex-col gap-3">
        <h3 className="font-medium">{t('spaces.create.keys.label')}</h3>
        {keyProviders.isReading && keyProviders.providers.length === 0 && <Spinner />}
        <KeyProviderProblem reading={keyProviders} />
        {keyProviders.providers.map((provider) => (
          <ProviderKey key={provider.id} space={space} provider={provider} isWanted={isRunning && provider.id === wanted} onGiven={allow} />
        ))}
      </section>
      {isRunning && <SpaceAccounts space={space} />}
      <DialogFooter>
        <Button type="button" variant="outline" size="sm" onClick={closeSpaceDialog}>
          {t('spaces.access.close')}
        </Button>
      </DialogFooter>
    </>
  )
}

function NotRunning({ space }: { space: SpaceEntry }) {
  const { t } = useI18n()
  // Holds what is known of the latest action on this space, so a failed start is explained next to
  // the start button.
  const note = useSpacesStore((state) => state.actions.get(space.id))
  return (
    <div className="flex flex-col gap-1.5">
      <p className="flex items-center gap-3 text-warning">
        <span className="grow">{t('spaces.access.notRunning')}</span>
        {allowedSpaceActions(space).includes('start') && <StartButton spaceId={space.id} />}
      </p>
      {note?.failure && (
        <p role="alert" className="text-error">
          {t('spaces.state.actionFailed', { reason: note.failure })}
        </p>
      )}
    </div>
  )
}

type BlockedConnectionsProps = { space: SpaceEntry; onAllow(domain: string): void; onDecline(domain: string): void }

/**
 * Reads the network journal, groups its records and offers to allow or decline the hosts. The
 * changes themselves go through the parent's callbacks.
 */
function BlockedConnections({ space, onAllow, onDecline }: BlockedConnectionsProps) {
  const { t } = useI18n()
  const read = useCallback(
    (signal: AbortSignal) => {
      return callServer(`/api/spaces/${space.id}/network-journal`, networkJournal, { signal })
    },
    [space.id],
  )
  const { value, failure, again } = useRead(read)
  const asked = space.wantedDomains.length
  // A changed number of wanted domains hints at new refusals, so the journal is read again then.
  // The effect also runs once on mount.
  useEffect(again, [again, asked])
  const groups = groupBlockedConnections(value?.records ?? [])
  // The cut applies to groups, not to single records. 230 groups give 200 rows and a last line
  // that counts the other 30.
  const blocked = groups.slice(0, mostRows)
  const since = value && formatJournalTime(value.since)
  // A listed domain covers its subdomains too: "example.com" matches "api.example.com". The added
  // dot keeps "myexample.com" from matching.
  const isOpen = (host: string) => space.network?.domains.some((domain) => host === domain || host.endsWith(`.${domain}`))
  // Allowing a host helps only if its absence from the list was the reason, and the list must
  // accept it as a domain. Other rows get neither the button nor the "allowed" mark.
  const canOpen = ({ host, reason }: BlockedConnection) => reason === 'notOnList' && allowlistDomain.safeParse(host).success
  return (
    <section className="flex flex-col gap-2">
      <header className="flex items-center gap-2">
        <h3 className="grow font-medium">{t('spaces.access.blocked')}</h3>
        <IconButton icon="refresh" label={t('spaces.access.refresh')} onClick={again} />
      </header>
      {!value && !failure && <Spinner />}
      {failure && (
        <p role="alert" className="text-error">
          {failure}
        </p>
      )}
      {value && blocked.length === 0 && <p className="text-muted-foreground">{t('spaces.access.blockedEmpty')}</p>}
      {since && blocked.length > 0 && (
        <p className="text-meta text-muted-foreground">
          {t(value.dropped > 0 ? 'spaces.access.blockedDropped' : 'spaces.access.blockedSince', { time: since })}
        </p>
      )}
      {blocked.length > 0 && (
        <ul className="max-h-60 divide-y divide-border overflow-y-auto rounded-lg border">
          {blocked.map((connection) => {
            const { host, port, reason, count, last } = connection
            // One row stands for count refusals; the time is that of the last.
            const time = formatJournalTime(last)
            return (
              <li
                key={`${reason} ${host} ${port}`}
                className="mv-touch-buttons flex flex-wrap items-center justify-end gap-x-3 gap-y-1 px-3 py-2"
              >
                <div className="min-w-0 flex-[1_1_10rem]">
                  <p dir="ltr" className="text-start font-mono text-meta break-all">
                    {host}
                  </p>
                  <p className="text-meta text-muted-foreground">
                    {t(`spaces.access.reason.${reason}`, { port })}
                    {' · '}
                    {t(byCount(count, 'spaces.access.countSingle', 'spaces.access.countPlural'), { count, time })}
                  </p>
                </div>
                <span className="flex items-center gap-3">
                  {space.wantedDomains.includes(host) && (
                    <Button type="button" variant="ghost" size="xs" onClick={() => onDecline(host)}>
                      {t('spaces.wanted.decline')}
                    </Button>
                  )}
                  {canOpen(connection) &&
                    (isOpen(host) ? (
                      <span className="text-meta text-muted-foreground">{t('spaces.access.allowed')}</span>
                    ) : (
                      <Button type="button" variant="outline" size="xs" onClick={() => onAllow(host)}>
                        {t('spaces.access.allow')}
                      </Button>
                    ))}
                </span>
              </li>
            )
          })}
          {groups.length > mostRows && (
            <li className="px-3 py-2 text-muted-foreground">{t('spaces.apply.more', { count: groups.length - mostRows })}</li>
          )}
        </ul>
      )}
    </section>
  )
}

type ProviderKeyProps = {
  space: SpaceEntry
  provider: KeyProvider
  /** Its row is open from the start. */ isWanted: boolean
  /**
   * Called after a grant with the domain of the provider. It has to refresh the spaces itself,
   * because the row doesn't do so in that case.
   */
  onGiven(domains: string[]): Promise<void>
}

/**
 * One provider's key: a closed row that describes the grant, or a form to give or replace it. The
 * choice decides which of the two is rendered.
 */
function ProviderKey({ space, provider, isWanted, onGiven }: ProviderKeyProps) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const grant = space.grants.find((held) => held.provider === provider.id)
  // Without a grant nothing counts as needed. With one, either sign is enough: the space lists the
  // grant by its id, or an access failure names the provider.
  const isNeeded =
    grant !== undefined &&
    (space.needsAccess.includes(grant.id) || space.accessFailures.some((failure) => failure.provider === provider.id))
  const giveLabel = provider.custom ? 'spaces.custom.add' : 'spaces.keys.give'
  const sources = listKeySources(provider)
  // Starts from the kind of the present grant if the provider still offers it, otherwise from the
  // first source. With "env" and "typed" on offer, a "typed" grant opens on "typed". A blocked
  // provider offers none, so firstChoice is null and the row can't be opened.
  const firstSource = sources.find((source) => source === grant?.source.kind) ?? sources[0]
  const firstChoice = firstSource ? { source: firstSource, value: grant?.source.name ?? '' } : null
  // Null means that the row is closed. isWanted counts only for the initial state; later the
  // buttons and a successful grant decide.
  const [choice, setChoice] = useState<KeyChoice | null>(isWanted ? firstChoice : null)
  const formRef = useRef<HTMLFormElement>(null)
  // Brings a wanted row into view and puts the cursor in its first input that isn't hidden from
  // assistive technology. The ref is null while the row is closed, and a source such as "config"
  // has no input of its own, hence the optional calls.
  useEffect(() => {
    if (!isWanted) return
    formRef.current?.scrollIntoView({ block: 'nearest' })
    formRef.current?.querySelector<HTMLElement>('input:not([aria-hidden])')?.focus()
  }, [isWanted])
  const give = async (event: FormEvent) => {
    event.preventDefault()
    // Repeats the conditions of the submit button, so a second submit can't send the grant twice.
    // It also rules out null for toGrantRequest.
    if (!choice || isBusy || !isKeyComplete(choice)) return
    setBusy(true)
    setError(null)
    try {
      await callServer(`/api/spaces/${space.id}/grants`, spaceGrant, { method: 'POST', body: toGrantRequest(provider, choice) })
      // The domain follows only once the key is granted, and only where a list restricts the
      // network and the provider's domain is known. onGiven ends with a refresh, so the other
      // branch does its own. It reports a refused domain in the domains section rather than here.
      if (space.network?.mode === 'allowlist' && provider.domain) await onGiven([provider.domain])
      else await refreshSpaces()
      // Closes the form and drops a typed key from its state. After a failure the choice stays, so
      // the user can try again without retyping.
      setChoice(null)
    } catch (refusal) {
      setError(explainFailure(refusal))
    }
    setBusy(false)
  }
  const describeGrant = () => {
    if (!grant) return t(provider.custom ? 'spaces.custom.none' : 'spaces.keys.none')
    // A needed key outranks the description of its source, since the grant held doesn't suffice.
    // Below, a name is shown just for variables.
    if (isNeeded) return t('spaces.keys.needed')
    const { kind, name } = grant.source
    return kind === 'env' && name ? t('spaces.keys.givenFrom', { name }) : t('spaces.keys.given')
  }
  if (!choice) {
    return (
      <div className="flex items-center gap-3">
        <bdi className="min-w-0 grow truncate">{provider.name}</bdi>
        <span className={isNeeded ? 'text-meta text-warning' : 'text-meta text-muted-foreground'}>{describeGrant()}</span>
        <Button
          type="button"
          variant="outline"
          size="xs"
          disabled={space.state !== 'running' || !firstChoice}
          onClick={() => setChoice(firstChoice)}
        >
          {t(grant && !isNeeded ? 'spaces.keys.change' : giveLabel)}
        </Button>
      </div>
    )
  }
  // isRequired takes "none" off the list, so this form can replace a key but not withdraw it.
  return (
    <form noValidate ref={formRef} className="flex flex-col gap-2" onSubmit={(event) => void give(event)}>
      <KeyField provider={provider} choice={choice} isRequired onChange={setChoice} />
      {error && (
        <p role="alert" className="text-error">
          {error}
        </p>
      )}
      <div className="flex justify-end gap-2">
        <Button type="button" variant="ghost" size="xs" disabled={isBusy} onClick={() => setChoice(null)}>
          {t('spaces.create.cancel')}
        </Button>
        <Button type="submit" size="xs" disabled={isBusy || !isKeyComplete(choice)}>
          {isBusy && <Spinner />}
          {t(giveLabel)}
        </Button>
      </div>
    </form>
  )
}
