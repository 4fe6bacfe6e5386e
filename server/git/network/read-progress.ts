import type { Transfer } from '../../../src/contract/git-network'

const phases = {
  'Writing objects': 'sending',
  'Receiving objects': 'receiving',
  'Resolving deltas': 'resolving',
  'Updating files': 'checkout',
} as const

/** What git tells of its progress in this piece of its messages. */
export function readProgress(text: string): Transfer['progress'][] {
  const reports = text.matchAll(/(?<!remote: )(Writing objects|Receiving objects|Resolving deltas|Updating files): +(\d+)%/g)
  return [...reports].map(([, phase, percent]) => ({ phase: phases[phase as keyof typeof phases], percent: Number(percent) }))
}
