import { damagedFilesSchema, type DamagedFile } from '../../../contract/damaged-files'
import { translateNow } from '../../../i18n/translate-now'
import { callServer, ServerCallError } from '../../../runtime/call-server'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { subscribeAppEvents } from '../../../sync/events/app-event-stream'
import { toast } from '../../../ui/toast'

/** Says which files the server could not read, until somebody has seen it: projects or settings may be missing without a word. */
export function followDamagedFiles(): () => void {
  const stop = subscribeAppEvents((event) => event.type === 'file-damaged' && tell(event.damage))
  void tellKnownFiles()
  return stop
}

async function tellKnownFiles(): Promise<void> {
  const runtime = captureRuntime()
  try {
    const { damagedFiles } = await callServer('/api/system/damaged-files', damagedFilesSchema)
    if (runtime.isCurrent()) damagedFiles.forEach(tell)
  } catch (error) {
    // A locked window asks again once somebody has signed in. A server from before it kept such a list has none.
    if (!(error instanceof ServerCallError && [401, 404].includes(error.status))) console.warn('Failed to ask for damaged files:', error)
  }
}

function tell({ file, keptAs, restoredFrom }: DamagedFile): void {
  const description = [
    translateNow(restoredFrom ? 'startup.damagedFile.restored' : 'startup.damagedFile.begunAnew'),
    keptAs && translateNow('startup.damagedFile.keptAs', { name: keptAs }),
  ]
  toast.warning(translateNow('startup.damagedFile.title', { file }), {
    id: `damaged-file-${keptAs ?? file}`,
    description: description.filter(Boolean).join('\n'),
    duration: Infinity,
  })
}
