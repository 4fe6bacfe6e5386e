import { isRecord } from '../../lib/is-record'
import { parseJson } from '../../lib/parse-json'
import { readSurfaceZones } from './context-surfaces'
import { wouldRestartPage } from './dock-surface'
import { adoptSurfaceZones } from '../ui-store'

/** Where surfaces are docked is the one thing in which all windows follow one another. Answers the function that stops it. */
export function syncContextSurfaceZonesFromStorage(): () => void {
  const follow = ({ key, newValue }: StorageEvent) => {
    if (key !== 'ui-store' || !newValue) return
    const zones = readZones(newValue)
    if (zones) adoptSurfaceZones(readSurfaceZones(zones), (mode) => !wouldRestartPage(mode))
  }
  window.addEventListener('storage', follow)
  return () => window.removeEventListener('storage', follow)
}

function readZones(text: string): Record<string, unknown> | null {
  const record = parseJson(text)
  const zones = isRecord(record) && isRecord(record.state) ? record.state.contextSurfaceZones : null
  return isRecord(zones) ? zones : null
}
