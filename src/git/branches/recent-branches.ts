/*
 * Keeps a short list of recent branches for each folder in the browser's storage, the latest
 * first.
 */
import { z } from 'zod'
import { getRuntimeKey } from '../../runtime/endpoint'
import { readJson, writeText } from '../../runtime/browser-storage'

const storageKey = 'morvalen.git.recent-branches'
const mostBranches = 6
const mostDirectories = 30
/**
 * Anything stored that doesn't fit counts as an empty list instead of throwing.
 */
const schema = z.array(z.tuple([z.string(), z.array(z.string())])).catch([])

const read = () => schema.parse(readJson(storageKey))
/**
 * The same path on another runtime is another folder.
 */
const keyOf = (directory: string) => `${getRuntimeKey()}\n${directory}`

/** Where the user was last in this folder, the latest first. */
export function readRecentBranches(directory: string): string[] {
  return read().find(([key]) => key === keyOf(directory))?.[1] ?? []
}

export function noteRecentBranch(directory: string, branch: string): void {
  // Removing the branch before the cut keeps it from taking two places.
  const branches = [branch, ...readRecentBranches(directory).filter((other) => other !== branch)].slice(0, mostBranches)
  const others = read().filter(([key]) => key !== keyOf(directory))
  // The folder moves to the front, so the one unused for longest drops out beyond 30.
  writeText(storageKey, JSON.stringify([[keyOf(directory), branches], ...others].slice(0, mostDirectories)))
}
