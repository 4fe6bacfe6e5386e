import { z } from 'zod'
import { getRuntimeKey } from '../../runtime/endpoint'
import { getLocalStorage } from '../../runtime/storage'
import type { FolderTerminals } from './terminal-store'

// Names, order and terminals of the tabs, for the next page. Each folder of each server has an entry of its own, so that two
// windows don't write over each other's. What runs in them the server knows.

const storedSchema = z.object({
  /** The terminal in front, which may be that of an action. */
  activeId: z.string().nullable(),
  tabs: z.array(
    z.object({
      label: z.string(),
      isNamed: z.boolean().optional(),
      terminalId: z.string(),
      actionId: z.string().nullable().default(null),
      icon: z.string().optional(),
    }),
  ),
})
type StoredTerminals = z.output<typeof storedSchema>

const keyOf = (folder: string) => `terminals\n${getRuntimeKey()}\n${folder}`

export function saveTerminals(folder: string, { tabs, activeTabId }: FolderTerminals): void {
  const known = tabs.flatMap(({ label, isNamed, terminalId, actionId, icon }) =>
    terminalId ? { label, isNamed, terminalId, actionId, icon } : [],
  )
  const activeId = tabs.find(({ id }) => id === activeTabId)?.terminalId ?? null
  const stored: StoredTerminals = { activeId, tabs: known }
  if (known.length === 0) getLocalStorage().removeItem(keyOf(folder))
  else getLocalStorage().setItem(keyOf(folder), JSON.stringify(stored))
}

export function readStoredTerminals(folder: string): StoredTerminals {
  try {
    return storedSchema.parse(JSON.parse(getLocalStorage().getItem(keyOf(folder)) ?? ''))
  } catch {
    return { activeId: null, tabs: [] }
  }
}
