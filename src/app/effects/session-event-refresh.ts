import type { AppEvent } from '../../sync/events/app-events'

type Refreshes = {
  refreshAll: () => void
  refreshDirectories: (directories: string[]) => void
}

/** Events come in bursts; the lists are read again when it has been quiet for this long. */
const quietTime = 500

/** Reads session lists again when the server tells of sessions that this window didn't start. */
export function followNewSessions({ refreshAll, refreshDirectories }: Refreshes) {
  const changed = new Set<string>()
  let isAllChanged = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const refresh = () => {
    const directories = [...changed]
    changed.clear()
    if (isAllChanged) refreshAll()
    else refreshDirectories(directories)
    isAllChanged = false
  }
  return {
    handle(event: AppEvent) {
      if (event.type === 'scheduled-task-ran') isAllChanged = true
      else if (event.type === 'session-created') changed.add(event.directory)
      else return
      clearTimeout(timer)
      timer = setTimeout(refresh, quietTime)
    },
    stop: () => clearTimeout(timer),
  }
}
