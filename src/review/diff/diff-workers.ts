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

/** In ms. A slow phone takes long to start workers, and those that are given up leave the code without colours. Failures are told at once. */
const longestStart = 600_000

/** What is changed behind this many characters of a line can't be seen at once. Paragraphs of prose are lines, too. */
const longestShownLine = 3_000
/** To compare lines that have nothing in common takes a time that grows with the square of this. */
const longestComparedLine = 1_500

let pool: DiffWorkers | null = null

/** Without workers the viewer colours on its own. */
export function getDiffWorkers(): WorkerPoolManager {
  if (pool) return pool
  const workerFactory = () => new Worker(scriptAddress, { type: 'module', name: 'diffs' })
  const options = { workerFactory, poolSize: 2, totalASTLRUCacheSize: 60, workerInitializationTimeout: longestStart }
  const lines = { tokenizeMaxLineLength: longestShownLine, maxLineDiffLength: longestComparedLine }
  pool = new DiffWorkers(options, { theme: diffTheme, lineDiffType: 'word-alt', ...lines })
  return pool
}
