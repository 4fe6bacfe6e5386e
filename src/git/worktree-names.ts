import { pathBaseName } from '../lib/paths'

const qualities = [
  'amber', 'bold', 'brisk', 'calm', 'clear', 'early', 'fair', 'fresh', 'gentle', 'golden', 'keen', 'light', 'merry', 'mild', 'nimble',
  'plain', 'quiet', 'round', 'silver', 'steady', 'still', 'swift', 'warm', 'wide',
]
const things = [
  'birch', 'brook', 'cedar', 'cliff', 'clover', 'cove', 'dune', 'fern', 'field', 'finch', 'grove', 'heron', 'lake', 'lark', 'maple',
  'meadow', 'moss', 'otter', 'pebble', 'reed', 'ridge', 'river', 'willow', 'wren',
]

/** Two plain words. The server adds a number when they are taken. */
export function generateWorktreeName(): string {
  return [qualities, things].map((words) => words[Math.floor(Math.random() * words.length)]).join('-')
}

export function worktreeDisplayName({ label, branch, path }: { label?: string; branch?: string; path: string }): string {
  return label?.trim() || branch?.trim() || pathBaseName(path)
}

/** What git takes as the name of a branch, as near to the text as can be. */
export function sanitizeBranchName(text: string): string {
  return text
    .trim()
    .replace(/^refs\/heads\//, '')
    .split('/')
    .map((part) => part.replace(/[\s~^:?*[\\\p{Cc}]+|@\{|\.{2,}/gu, '-').replace(/\.lock$/, '').replace(/^[.-]+|[.-]+$/g, ''))
    .filter(Boolean)
    .join('/')
}
