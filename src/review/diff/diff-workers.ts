import type { FileDiffMetadata } from '@pierre/diffs'
import { WorkerPoolManager } from '@pierre/diffs/worker'
// oxlint-disable-next-line import/default -- the build makes the address of the worker's script the default export
import scriptAddress from '@pierre/diffs/worker/worker.js?worker&url'
import { registerCustomTheme } from '../../markdown/code/diff-themes'
import { createVariableTheme, variableThemeName } from '../../markdown/code/variable-theme'
import { keepRows } from './kept-rows'

// Code is coloured beside the page. The colours are variables, so that another theme needs no new colouring.

registerCustomTheme(variableThemeName, () => Promise.resolve(createVariableTheme()))

export const diffTheme = { light: variableThemeName, dark: variableThemeName }

class DiffWorkers extends WorkerPoolManager {
  override getDiffResultCache(diff: FileDiffMetadata) {
    const known = super.getDiffResultCache(diff)
    return known && { ...known, result: keepRows(known.result) }
  }
}

let pool: DiffWorkers | null = null

/** Without workers the viewer colours on its own. */
export function getDiffWorkers(): WorkerPoolManager {
  if (pool) return pool
  const workerFactory = () => new Worker(scriptAddress, { type: 'module', name: 'diffs' })
  pool = new DiffWorkers({ workerFactory, poolSize: 2, totalASTLRUCacheSize: 60 }, { theme: diffTheme, lineDiffType: 'word-alt' })
  return pool
}
