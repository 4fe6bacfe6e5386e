import { expect, test } from 'vitest'
import { readBoundSetting } from '../../runtime/settings/setting-bindings'
import type { PreferenceSection } from './preference'
import './setting-values'

const tables = import.meta.glob<Record<string, unknown>>('../../**/*-preferences.ts', { eager: true })

function isSection(value: unknown): value is PreferenceSection {
  return typeof value === 'object' && value !== null && 'rows' in value
}

// One that no store holds could be neither shown nor changed: most belong into `uiSettingKeys`.
test('the window knows every setting that a page draws a control for', () => {
  const rows = Object.values(tables).flatMap((table) => Object.values(table).flat()).filter(isSection).flatMap((section) => section.rows)
  const settings = rows.flatMap((row) => (row.control === 'own' ? [] : row.setting))
  expect(settings.length).toBeGreaterThan(50)
  expect(settings.filter((setting) => readBoundSetting(setting) === undefined)).toEqual([])
})
