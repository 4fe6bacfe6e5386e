import { create } from 'zustand'
import { translateNow } from '../../i18n/translate-now'
import { onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import { toast } from '../../ui/toast'

/** The keys of entries that are about to be deleted. They don't show any more, and can still come back. */
export const useDeletedEntries = create<ReadonlySet<string>>()(() => new Set<string>())

/** As long as all notices stay that offer something. */
const timeToRegret = 8_000

type Deletion = {
  /** Names the kind, the project and the entry. */
  key: string
  message: string
  /** `isLeaving`: the page or its server goes away. */
  run(isLeaving: boolean): Promise<unknown>
  onFailure(error: unknown): void
}

const waiting = new Map<string, () => void>()

/** The entry goes at once, and comes back when the user says so in time. */
export function deleteWithUndo({ key, message, run, onFailure }: Deletion): void {
  if (useDeletedEntries.getState().has(key)) return
  useDeletedEntries.setState((keys) => new Set(keys).add(key), true)
  const bringBack = () => useDeletedEntries.setState((keys) => new Set([...keys].filter((other) => other !== key)), true)
  const begin = (isLeaving: boolean) => {
    clearTimeout(timer)
    waiting.delete(key)
    toast.dismiss(notice)
    void run(isLeaving).catch(onFailure).finally(bringBack)
  }
  const timer = setTimeout(() => begin(false), timeToRegret)
  waiting.set(key, () => begin(true))
  const undo = () => {
    if (!waiting.delete(key)) return
    clearTimeout(timer)
    bringBack()
  }
  const notice = toast.message(message, {
    duration: timeToRegret,
    action: { label: translateNow('rightSidebar.contextNotesTodo.undo'), onClick: undo },
  })
}

function deleteAllNow(): void {
  for (const begin of [...waiting.values()]) begin()
}

window.addEventListener('pagehide', deleteAllNow)
onRuntimeEndpointWillChange(deleteAllNow)
