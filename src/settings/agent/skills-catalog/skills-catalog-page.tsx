/*
 * Puts together the skills catalog page and starts the loading behind it. A hook asks the store
 * for the catalog of the current directory, then for the sources that the store lists. The page
 * itself holds the search text and what each of three dialogs is about. The sections' callbacks
 * set these values and closing a dialog puts them back to null. While one of them is set, the
 * search shortcut is off.
 */
import { useEffect, useRef, useState } from 'react'
import { useSkillsCatalogStore } from '../../../config/catalogues/skills-catalog-store'
import type { SkillCatalogItem } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { TryAgainButton } from '../../../ui/load-failure'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { SearchInput } from '../../../ui/search-input'
import { SettingsProjectSelector } from '../kit/project-selector'
import { useSettingsDirectory } from '../kit/settings-directory'
import { CatalogSkills } from './catalog-skills'
import { CatalogSources } from './catalog-sources'
import { type CatalogEditing, SkillCatalogDialog } from './skill-catalog-dialog'
import { SkillDeleteDialog } from './skill-delete-dialog'
import { SkillInstallDialog } from './skill-install-dialog'

export function SkillsCatalogPage() {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const [query, setQuery] = useState('')
  // Null means no dialog. `{ catalogId: null }`, which the button for adding sets, is a value of
  // its own: a dialog with no catalog chosen.
  const [editing, setEditing] = useState<CatalogEditing | null>(null)
  // Even an empty array counts as set for `isBlocked`, so only null gives the search shortcut
  // back.
  const [toInstall, setToInstall] = useState<readonly SkillCatalogItem[] | null>(null)
  const [toDelete, setToDelete] = useState<readonly SkillCatalogItem[] | null>(null)
  useCatalogLoading(directory)
  return (
    <SettingsPageFrame
      title={t('settings.page.skillsCatalog.title')}
      description={t('settings.skills.catalog.page.subtitle')}
      headerEnd={<SettingsProjectSelector className="max-w-56" />}
    >
      <CatalogSearch value={query} isBlocked={Boolean(editing ?? toInstall ?? toDelete)} onChange={setQuery} />
      <ListFailure directory={directory} />
      <CatalogSources onAdd={() => setEditing({ catalogId: null })} />
      <CatalogSkills query={query.trim()} onEditCatalog={setEditing} onInstall={setToInstall} onDelete={setToDelete} />
      <SkillCatalogDialog editing={editing} onClose={() => setEditing(null)} />
      <SkillInstallDialog items={toInstall} onClose={() => setToInstall(null)} />
      <SkillDeleteDialog items={toDelete} onChange={setToDelete} />
    </SettingsPageFrame>
  )
}

/** Reads the sources one after the other, so that a search finds all of them. Each gets one try; the chosen one goes first. */
function useCatalogLoading(directory: string | null): void {
  const sources = useSkillsCatalogStore((state) => state.sources)
  const loaded = useSkillsCatalogStore((state) => state.loadedSourceIds)
  const selected = useSkillsCatalogStore((state) => state.selectedSourceId)
  // Runs at mount and for each new directory. `void` makes the effect return nothing, as React
  // would take a returned value for a cleanup function.
  useEffect(() => void useSkillsCatalogStore.getState().loadCatalog({ directory }), [directory])
  // This effect stands before the loop, and React runs effects in order, so the chosen source is
  // asked for first. It doesn't wait for a loop that is still busy with another source.
  useEffect(() => {
    if (selected && needsLoading(selected)) void useSkillsCatalogStore.getState().loadSource(selected)
  }, [selected, loaded])
  useEffect(() => {
    let isCurrent = true
    const load = async () => {
      for (const { id } of sources) {
        // A change of `sources` or `loaded` starts a new loop. The old one ends here after its
        // pending load, so that two loops don't go on through the list side by side.
        if (!isCurrent) return
        if (needsLoading(id)) await useSkillsCatalogStore.getState().loadSource(id)
      }
    }
    void load()
    return () => {
      isCurrent = false
    }
  }, [sources, loaded])
}

/**
 * Reads the store at the time of the call, not the values of the last render, so the loop sees
 * what was loaded while it waited. A source with an error counts as tried: without that check,
 * each new run of the effects would ask for it again.
 */
function needsLoading(id: string): boolean {
  const { loadedSourceIds, sourceErrors } = useSkillsCatalogStore.getState()
  return !loadedSourceIds[id] && !sourceErrors[id]
}

function ListFailure({ directory }: { directory: string | null }) {
  const { t } = useI18n()
  const error = useSkillsCatalogStore((state) => state.lastCatalogError)
  if (!error) return null
  return (
    <div
      role="alert"
      className="mt-4 flex flex-wrap items-center gap-3 rounded-lg border border-error-border bg-error-background px-3.5 py-2.5 text-ui"
    >
      <div className="min-w-0 flex-[1_1_14rem] break-words">
        <p className="font-medium">{t('settings.skills.catalog.page.error.catalogTitle')}</p>
        <p className="text-muted-foreground">
          <bdi>{error.message}</bdi>
        </p>
      </div>
      <TryAgainButton onClick={() => void useSkillsCatalogStore.getState().loadCatalog({ refresh: true, directory })} />
    </div>
  )
}

type CatalogSearchProps = { value: string; /** A dialog lies over it. */ isBlocked: boolean; onChange(value: string): void }

function CatalogSearch({ value, isBlocked, onChange }: CatalogSearchProps) {
  const { t } = useI18n()
  const field = useRef<HTMLInputElement>(null)
  // With a dialog open the listener is gone, so the shortcut can't pull the focus to the field
  // beneath. Listening on the window in the capture phase gets the key before handlers on elements
  // inside the page do.
  useEffect(() => {
    if (isBlocked) return undefined
    const focus = (event: KeyboardEvent) => {
      // With Shift or Caps Lock the key arrives as "K", hence the lower case.
      if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'k') return
      // Keeps the browser from using the same shortcut for itself.
      event.preventDefault()
      event.stopPropagation()
      field.current?.focus()
    }
    window.addEventListener('keydown', focus, true)
    return () => window.removeEventListener('keydown', focus, true)
  }, [isBlocked])
  return (
    <div data-settings-item="skills.catalog.search">
      <SearchInput ref={field} value={value} label={t('settings.skills.catalog.page.searchAllPlaceholder')} onValueChange={onChange} />
    </div>
  )
}
