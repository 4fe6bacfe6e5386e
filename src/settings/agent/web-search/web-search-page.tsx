/*
 * Shows which provider searches the web, and lets the user choose another or connect one. The page
 * loads a snapshot for the present scope from one store and hands it down to the choice card and
 * to the rows of connectable providers. A click goes the other way: it passes a check for work
 * that may be interrupted, then reaches the store's setSelection. The marked row follows the
 * selection in the snapshot, not the click itself.
 */
import { useEffect } from 'react'
import {
  type WebSearchSelection,
  type WebSearchSnapshot,
  useWebSearchStore,
  webSearchScopeKey,
} from '../../../config/catalogues/web-search-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../../lib/paths'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { isSameContent } from '../../../sync/same-content'
import { Spinner } from '../../../ui/spinner'
import { toast } from '../../../ui/toast'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PageProblem } from '../../../kit/settings/page-problem'
import { SettingsCard } from '../../../kit/settings/settings-card'
import { mayInterrupt } from '../kit/editing/interruption'
import { ChoiceRow } from '../kit/fields/choice-row'
import { ConnectableRow, useProviderKey } from './provider-key'

export function WebSearchPage() {
  const { t } = useI18n()
  const state = useWebSearchStore((store) => store.state)
  // The choice may be another one in the next project.
  useDirectoryStore((store) => store.currentDirectory)
  // Read anew on every render. The subscription above has no result in use; it is there so that a
  // change of directory renders the page again and a new key is noticed here.
  const scope = webSearchScopeKey()
  const load = () => void useWebSearchStore.getState().load()
  // Runs on mount and again for another scope. The braceless void in load matters: an effect may
  // return nothing but a cleanup function, so the promise must not get out.
  useEffect(load, [scope])
  // A snapshot of another scope counts as none, so the choice of the previous project is never
  // shown or edited as that of this one. The spinner stands there until the right snapshot or a
  // failure arrives.
  const snapshot = state.kind === 'ready' && state.snapshot.scope === scope ? state.snapshot : null
  return (
    <SettingsPageFrame title={t('settings.page.webSearch.title')} description={t('settings.page.webSearch.description')} showSaveStatus>
      {snapshot && (
        <div>
          <ChoiceCard snapshot={snapshot} />
          {snapshot.connectable.length > 0 && (
            <SettingsCard
              title={t('settings.webSearch.section.connectable')}
              description={t('settings.webSearch.section.connectableInfo')}
              settingsItem="web-search.providers"
            >
              {snapshot.connectable.map((provider) => (
                <ConnectableRow key={provider.id} provider={provider} snapshot={snapshot} />
              ))}
            </SettingsCard>
          )}
        </div>
      )}
      {!snapshot && state.kind === 'failed' && <PageProblem text={t('settings.webSearch.state.loadFailed')} onRetry={load} />}
      {!snapshot && state.kind !== 'failed' && <Spinner className="size-4 text-muted-foreground" />}
    </SettingsPageFrame>
  )
}

/** A newer choice has the last word. */
const saveFailure = 'web-search-not-saved'

function ChoiceCard({ snapshot }: { snapshot: WebSearchSnapshot }) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const { providers, selection, projectOverride, access } = snapshot
  const title = t('settings.webSearch.section.provider')
  // There are three ways out: saved, which also takes away an older failure message; failed, which
  // shows one under a fixed id; and abandoned, which says nothing.
  const choose = async (next: WebSearchSelection) => {
    const runtime = captureRuntime()
    if (!(await mayInterrupt(t, t('settings.common.actions.saveChanges')))) return
    // The question may stay open for long. If the runtime has changed by then, nothing is sent,
    // because the choice was made for the former one, and the check below keeps the failure
    // message away too.
    const isSaved = runtime.isCurrent() && (await useWebSearchStore.getState().setSelection(next))
    if (isSaved) toast.dismiss(saveFailure)
    else if (runtime.isCurrent()) toast.error(t('settings.webSearch.toast.saveFailed'), { id: saveFailure })
  }
  // Options are new objects on every render, so they are compared by content; by identity no row
  // built here from a literal would ever be marked. An override by the project locks all rows,
  // since the choice is then made elsewhere.
  const choice = (option: WebSearchSelection) => ({
    isChosen: isSameContent(option, selection),
    isDisabled: projectOverride !== null,
    onChoose: () => void choose(option),
  })
  // With selection id "a" and providers "b" and "c", this is true and an extra row shows the bare
  // id as chosen. Without it no row of the group would be marked. An empty list of providers
  // counts as missing too.
  const isMissing = selection.kind === 'provider' && providers.every(({ id }) => id !== selection.id)
  // Several notes can hold at once. Those that don't apply are false, get filtered out, and the
  // rest are joined into one description.
  const notes = [
    projectOverride !== null && t('settings.webSearch.state.projectOverride', { path: formatPathForDisplay(projectOverride, home) }),
    providers.length === 0 && t('settings.webSearch.state.noProviders'),
    access === null && t('settings.webSearch.state.keysUnavailable'),
  ].filter(Boolean)
  return (
    <SettingsCard title={title} description={notes.join(' ')} settingsItem="web-search.provider">
      <div role="radiogroup" aria-label={title} className="divide-y divide-border">
        <ChoiceRow name={t('settings.webSearch.option.default')} {...choice({ kind: 'default' })} />
        {providers.map((provider) => (
          <ProviderChoice
            key={provider.id}
            provider={provider}
            snapshot={snapshot}
            choice={choice({ kind: 'provider', id: provider.id })}
          />
        ))}
        {isMissing && (
          <ChoiceRow name={selection.id} description={t('settings.webSearch.mode.missingDescription')} {...choice(selection)} />
        )}
        {(providers.length > 1 || selection.kind === 'random') && (
          <ChoiceRow
            name={t('settings.webSearch.option.random')}
            description={t('settings.webSearch.option.randomDescription')}
            {...choice({ kind: 'random' })}
          />
        )}
        <ChoiceRow
          name={t('settings.webSearch.option.off')}
          description={t('settings.webSearch.mode.offDescription')}
          {...choice({ kind: 'off' })}
        />
      </div>
    </SettingsCard>
  )
}

type ProviderChoiceProps = {
  provider: WebSearchSnapshot['providers'][number]
  snapshot: WebSearchSnapshot
  choice: { isChosen: boolean; isDisabled: boolean; onChoose: () => void }
}

function ProviderChoice({ provider, snapshot, choice }: ProviderChoiceProps) {
  const { t } = useI18n()
  // A hook can't be called inside the map of the card, which is why each provider has a component
  // of its own.
  const { control, form } = useProviderKey(provider, snapshot)
  // Access is null when the keys can't be read, and a provider may have no entry. Both end in the
  // empty object, so there is no note.
  const { key, connect } = snapshot.access?.[provider.id] ?? {}
  const note = connect && key?.kind === 'none' ? t('settings.webSearch.keys.optional') : undefined
  return (
    <ChoiceRow name={provider.name} description={note} footer={form} {...choice}>
      {control}
    </ChoiceRow>
  )
}
