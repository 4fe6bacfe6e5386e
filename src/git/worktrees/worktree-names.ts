/*
 * Suggests names for new worktrees and picks the one to show for an existing worktree.
 */
import { pathBaseName } from '../../lib/paths'

const qualities = [
  'amber',
  'bold',
  'brisk',
  'calm',
  'clear',
  'early',
  'fair',
  'fresh',
  'gentle',
  'golden',
  'keen',
  'light',
  'merry',
  'mild',
  'nimble',
  'plain',
  'quiet',
  'round',
  'silver',
  'steady',
  'still',
  'swift',
  'warm',
  'wide',
]
const things = [
  'birch',
  'brook',
  'cedar',
  'cliff',
  'clover',
  'cove',
  'dune',
  'fern',
  'field',
  'finch',
  'grove',
  'heron',
  'lake',
  'lark',
  'maple',
  'meadow',
  'moss',
  'otter',
  'pebble',
  'reed',
  'ridge',
  'river',
  'willow',
  'wren',
]

/** Two plain words. The server adds a number when they are taken. */
export function generateWorktreeName(): string {
  // The random factor stays below 1, so the index stays within the list: 0.5 of 24 words gives 12,
  // "merry" and "lake".
  return [qualities, things].map((words) => words[Math.floor(Math.random() * words.length)]).join('-')
}

/**
 * A label or branch of mere spaces counts as missing, hence `||` and not `??`.
 */
export function worktreeDisplayName({ label, branch, path }: { label?: string; branch?: string; path: string }): string {
  return label?.trim() || branch?.trim() || pathBaseName(path)
}
