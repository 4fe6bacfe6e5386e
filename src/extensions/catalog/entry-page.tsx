/*
 * Puts together the page of one catalog entry: its head, the setup of what is missing, the
 * connection of its server, its components and some facts. What appears follows from the `found`
 * of the parts: null leads to the setup, an item found leads to the button for removal, and a
 * found server also gets its connection card. An entry that is only partly set up can show all of
 * these at once. A sign-in that was requested in the catalog store is passed to the connection
 * card and forgotten when the page goes away.
 */
import { type ReactNode, useEffect } from 'react'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { ConnectionCard } from '../../settings/agent/mcp/connection-card'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { LinkButton } from '../../ui/link-button'
import type { CatalogEntry, CatalogServer } from './catalog-entry'
import { forgetSignIn, useCatalogStore } from './catalog-store'
import { ComponentRow } from './component-row'
import { EntryIcon } from './entry-icon'
import { EntrySetup } from './entry-setup'
import type { EntryState } from './entry-state'
import type { StatusOfServers } from './entry-status'
import { uninstallCatalogEntry } from './uninstall-entry'

type EntryPageProps = { entry: CatalogEntry; state: EntryState; servers: StatusOfServers; directory: string | null }

/**
 * Sets the order of the component cards, whatever the order within the entry. The words also serve
 * as the ends of the translation keys for the titles.
 */
const kinds = ['mcp', 'skill', 'plugin', 'extension'] as const

/** All about one entry: what it needs before it is set up, and how it does afterwards. */
export function EntryPage({ entry, state, servers: { statusOf, statusError }, directory }: EntryPageProps) {
  const { t } = useI18n()
  const { id, descriptionKey, detailsKey, publisher, isOfficial, isBeta, categories, homepage, components } = entry
  const { kind, parts } = state
  // This is the server as the catalog describes it, there before anything is installed. `server`
  // below is the one from the configuration and may be undefined.
  const mcp = components.find((component) => component.kind === 'mcp')
  const startsSignIn = useCatalogStore((catalog) => catalog.signInId === id)
  // The effect does nothing but clean up: on leaving the page, or when another entry takes its
  // place, the request for a sign-in is dropped. `forgetSignIn` compares the id first, so a
  // request for another entry survives.
  useEffect(() => () => forgetSignIn(id), [id])
  // Parts that are 'taken' don't count as missing, since their name is in use by something else.
  // With kind 'unknown' the setup stays hidden even if this list has parts.
  const missing = parts.filter(({ found }) => found === null)
  // One part found is enough to offer the removal, so a half-finished installation can be undone.
  const isAnyThere = parts.some(({ found }) => found && found !== 'taken')
  // An entry has at most one server, so the first is the only one. One that is 'taken' is left out
  // and gets no connection card.
  const server = parts.flatMap(({ found }) => (found && found !== 'taken' && found.kind === 'mcp' ? [found.server] : []))[0]
  return (
    <>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-3">
        <EntryIcon entry={entry} className="size-14 rounded-xl" iconClassName="size-7" />
        <div className="flex min-w-0 flex-[1_1_14rem] flex-col items-start gap-1.5">
          <p>{t(descriptionKey)}</p>
          {(isOfficial || isBeta) && (
            <p className="flex gap-1.5">
              {isOfficial && <StatusBadge tone="success">{t('integrationsCatalog.detail.official')}</StatusBadge>}
              {isBeta && <StatusBadge tone="warning">{t('integrationsCatalog.status.beta')}</StatusBadge>}
            </p>
          )}
        </div>
        {isAnyThere && (
          <Button variant="destructive" size="sm" onClick={() => void uninstallCatalogEntry(entry, parts, directory)}>
            {t('integrationsCatalog.action.uninstall')}
          </Button>
        )}
      </div>
      {kind === 'taken' && <p className="pt-7 text-muted-foreground">{t('integrationsCatalog.status.takenHint')}</p>}
      {kind !== 'unknown' && missing.length > 0 && (
        <div className="pt-7">
          <EntrySetup entry={entry} missing={missing} directory={directory} />
        </div>
      )}
      {server && (
        <div className="pt-7">
          <ConnectionCard
            name={id}
            status={statusOf(id)}
            statusError={statusError}
            isEnabled={!server.disabled}
            isForbidden={server.isForbidden}
            directory={directory}
            startsSignIn={startsSignIn}
          />
        </div>
      )}
      <SettingsCard title={t('integrationsCatalog.detail.about')}>
        <p className="px-3.5 py-2.5">{t(detailsKey)}</p>
      </SettingsCard>
      {kinds.map((component) => {
        // Kinds without parts get no card: an entry with one server and two skills shows two
        // cards, the second with two rows.
        const own = parts.filter((part) => part.component.kind === component)
        return (
          own.length > 0 && (
            <SettingsCard key={component} title={t(`integrationsCatalog.group.${component}`)}>
              {own.map((part, index) => (
                <ComponentRow key={index} entry={entry} part={part} />
              ))}
            </SettingsCard>
          )
        )
      })}
      <SettingsCard title={t('integrationsCatalog.detail.info')}>
        <Fact label={t('integrationsCatalog.info.developer')}>{publisher}</Fact>
        <Fact label={t('integrationsCatalog.info.category')}>
          {formatList(categories.map((category) => t(`integrationsCatalog.category.${category}`)))}
        </Fact>
        {mcp && <Fact label={t('integrationsCatalog.info.auth')}>{t(`integrationsCatalog.auth.${signInOf(mcp)}`)}</Fact>}
        <Fact label={t('integrationsCatalog.info.website')}>
          <LinkButton className="text-start wrap-anywhere" onClick={() => void openExternalLink(homepage)}>
            <bdi>{homepage.replace(/^https:\/\//, '')}</bdi>
          </LinkButton>
        </Fact>
      </SettingsCard>
      <p className="pt-3 text-meta text-muted-foreground">{t('integrationsCatalog.detail.dataNote')}</p>
    </>
  )
}

/**
 * The browser comes first: a remote server with `hasSignIn` gives 'browser' even if it also
 * accepts a token. Otherwise the token decides: none gives 'none', one with `isOptional` gives
 * 'optionalToken', any other gives 'token'.
 */
function signInOf(server: CatalogServer): 'none' | 'token' | 'optionalToken' | 'browser' {
  if (server.type === 'remote' && server.hasSignIn) return 'browser'
  return server.token ? (server.token.isOptional ? 'optionalToken' : 'token') : 'none'
}

/**
 * The value may shrink below its natural width, so a long one such as the address of a website
 * wraps within the row.
 */
function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <SettingsCardRow label={label}>
      <span className="min-w-0 text-end">{children}</span>
    </SettingsCardRow>
  )
}
