/*
 * Tells whether a path leads to a folder; failures mean no.
 */
import { stat } from 'node:fs/promises'

export async function isDirectory(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )
}
