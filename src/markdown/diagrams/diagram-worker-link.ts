import { startWorker } from '../start-worker'
import type { DiagramRequest, LaidOutDiagram } from './diagram-worker'
// oxlint-disable-next-line import/default -- the build makes the address of the worker's script the default export
import scriptAddress from './diagram-worker?worker&url'

/** In ms. Some diagrams of a few lines would take minutes, or never end. */
const longest = 3_000

let ready: Promise<Worker> | null = null

/** One at a time. Null for a source that is no diagram, or takes too long; fails where no worker starts. */
export async function layOutDiagram(request: DiagramRequest): Promise<LaidOutDiagram | null> {
  ready ??= startDiagramWorker()
  const worker = await ready.catch((error: unknown) => {
    ready = null
    throw error
  })
  return new Promise((resolve) => {
    const giveUp = () => {
      worker.terminate()
      ready = null
      resolve(null)
    }
    const timer = setTimeout(giveUp, longest)
    const finish = (settle: () => void) => () => {
      clearTimeout(timer)
      settle()
    }
    worker.onmessage = ({ data }: MessageEvent<LaidOutDiagram | null>) => finish(() => resolve(data))()
    worker.onerror = worker.onmessageerror = finish(giveUp)
    worker.postMessage(request)
  })
}

async function startDiagramWorker(): Promise<Worker> {
  const worker = await startWorker(scriptAddress, 'diagrams')
  return new Promise((resolve, reject) => {
    worker.onmessage = () => resolve(worker)
    worker.onerror = () => {
      worker.terminate()
      reject(new Error('The script that lays out diagrams did not load.'))
    }
  })
}
