import { expect, test } from 'vitest'
import { settings } from '../../contract/settings'
import { isBoundSetting } from '../../runtime/settings/setting-bindings'
import type { PreferenceSection } from './preference'
import './setting-values'

const tables = import.meta.glob<Record<string, unknown>>('../../**/*-preferences.ts', { eager: true })

function isSection(value: unknown): value is PreferenceSection {
  return typeof value === 'object' && value !== null && 'rows' in value
}

// A control saves shared ones by itself. Of the others only a store knows the value: most belong into `uiSettingKeys`.
test('a store holds every setting that its control doesn’t save', () => {
  const rows = Object.values(tables)
    .flatMap((table) => Object.values(table).flat())
    .filter(isSection)
    .flatMap((section) => section.rows)
  const keys = rows.flatMap((row) => (row.control === 'own' ? [] : row.setting))
  expect(keys.length).toBeGreaterThan(50)
  expect(keys.filter((key) => settings[key].kind !== 'shared' && !isBoundSetting(key))).toEqual([])
})
