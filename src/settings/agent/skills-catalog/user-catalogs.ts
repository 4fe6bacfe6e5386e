import { readSetting, type SkillCatalog } from '../../../contract/settings'
import { loadSettings, updateSettings } from '../../../runtime/settings/settings-record'

// The catalogs that the user has added, as the server's settings keep them.

export function isUserCatalog(sourceId: string): boolean {
  return sourceId.startsWith('custom:')
}

/** Null: they can't be read. */
export async function loadUserCatalogs(): Promise<readonly SkillCatalog[] | null> {
  const record = await loadSettings().catch(() => null)
  return record && (readSetting(record, 'skillCatalogs') ?? [])
}

/** Reads the list anew, so that what another window has done to it stays. Answers whether it is saved. */
export async function changeUserCatalogs(change: (catalogs: readonly SkillCatalog[]) => SkillCatalog[]): Promise<boolean> {
  const catalogs = await loadUserCatalogs()
  if (!catalogs) return false
  return (await updateSettings({ skillCatalogs: change(catalogs) })).ok
}
