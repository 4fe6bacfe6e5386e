import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { ConnectionCard } from '../../settings/agent/mcp/connection-card'
import { chooseMcpServer } from '../../settings/agent/mcp/mcp-selection'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import type { CatalogEntry } from './catalog-entries'
import { buildCatalogMcpForm, type EntryState, noAnswers } from './catalog-servers'
import { EntrySetup } from './entry-setup'
import { describeServer, uninstallCatalogEntry } from './install-entry'

type EntryPageProps = { entry: CatalogEntry; state: EntryState; directory: string | null }

/** All about one entry: what it needs before it is set up, and how it does afterwards. */
export function EntryPage({ entry, state, directory }: EntryPageProps) {
  const { t } = useI18n()
  const { id, descriptionKey, publisher, category, homepage, icon } = entry
  const isThere = state.kind === 'installed' || state.kind === 'taken'
  const manage = () => {
    chooseMcpServer(id)
    useUIStore.getState().requestSettingsJump('mcp')
  }
  return (
    <>
      <div className="mb-7 flex flex-wrap items-center gap-x-4 gap-y-3">
        <span className="grid size-12 shrink-0 place-items-center rounded-lg bg-active text-muted-foreground"><Icon name={icon} className="size-6" /></span>
        <p className="min-w-0 flex-[1_1_14rem]">{t(descriptionKey)}</p>
        {isThere && <Button variant="outline" size="sm" onClick={manage}>{t('integrationsCatalog.action.manage')}</Button>}
        {state.kind === 'installed' && (
          <Button variant="destructive" size="sm" onClick={() => void uninstallCatalogEntry(entry, state.server, directory)}>
            {t('integrationsCatalog.action.uninstall')}
          </Button>
        )}
      </div>
      {state.kind === 'taken' && <p className="text-muted-foreground">{t('integrationsCatalog.status.takenHint', { name: id })}</p>}
      {state.kind === 'absent' && <EntrySetup entry={entry} directory={directory} />}
      {state.kind === 'installed' && <div><ConnectionCard name={id} {...state} isEnabled={!state.server.disabled} directory={directory} /></div>}
      <div className="pt-7">
        <SettingsCard title={t('integrationsCatalog.detail.info')}>
          <Fact label={t('integrationsCatalog.info.developer')}>{publisher}</Fact>
          <Fact label={t('integrationsCatalog.info.category')}>{t(`integrationsCatalog.category.${category}`)}</Fact>
          <Fact label={t('integrationsCatalog.info.website')}>
            <LinkButton className="text-start wrap-anywhere" onClick={() => void openExternalLink(homepage)}>{homepage.replace(/^https:\/\//, '')}</LinkButton>
          </Fact>
          <Fact label={t('integrationsCatalog.group.mcp')}>
            <code dir="ltr" className="font-mono text-code wrap-anywhere">
              {describeServer(state.kind === 'installed' ? state.server : buildCatalogMcpForm(entry, noAnswers))}
            </code>
          </Fact>
        </SettingsCard>
        <p className="pt-3 text-meta text-muted-foreground">{t('integrationsCatalog.detail.dataNote')}</p>
      </div>
    </>
  )
}

function Fact({ label, children }: { label: string; children: ReactNode }) {
  return <SettingsCardRow label={label}><span className="min-w-0 text-end">{children}</span></SettingsCardRow>
}
