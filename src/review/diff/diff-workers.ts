import { WorkerPoolManager } from '@pierre/diffs/worker'
// oxlint-disable-next-line import/default -- the build makes the address of the worker's script the default export
import scriptAddress from '@pierre/diffs/worker/worker.js?worker&url'
import { registerCustomTheme } from '../../markdown/code/diff-themes'
import { createVariableTheme, variableThemeName } from '../../markdown/code/variable-theme'

// Code is coloured beside the page. The colours are variables, so that another theme needs no new colouring.

registerCustomTheme(variableThemeName, () => Promise.resolve(createVariableTheme()))

export const diffTheme = { light: variableThemeName, dark: variableThemeName }

let pool: WorkerPoolManager | null = null

/** Without workers the viewer colours on its own. */
export function getDiffWorkers(): WorkerPoolManager {
  if (pool) return pool
  const workerFactory = () => new Worker(scriptAddress, { type: 'module', name: 'diffs' })
  pool = new WorkerPoolManager({ workerFactory, poolSize: 2, totalASTLRUCacheSize: 60 }, { theme: diffTheme, lineDiffType: 'word-alt' })
  void pool.initialize()
  return pool
}
