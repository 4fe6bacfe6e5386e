import type { MultirunMetadata } from '../../contract/sessions'
import { foldText } from '../../lib/fold-text'
import { titleWordsOf } from '../../lib/prompt/title-words'
import { runGroupLetter } from '../../sessions/attempts/membership'
import { countAttempts, type ParallelDraft, type ParallelModel } from '../composer/parallel-draft'

const longestTitle = 80
const longestSlug = 50
const longestModelSlug = 60

/** The first line that says something, without the marks of markdown. */
export function titleOfRun(prompt: string): string {
  const line = prompt.split('\n').find((candidate) => candidate.trim()) ?? ''
  return titleWordsOf(line)
    .replace(/^[#>*\-\s]+/, '')
    .slice(0, longestTitle)
    .trim()
}

/** For branches and folders. Empty where the text has neither latin letters nor digits. */
export function slugOf(text: string): string {
  return foldText(text)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, longestSlug)
    .replace(/-$/, '')
}

export const slugOfRun = (title: string) => slugOf(title) || 'multi-run'

export type LaneModel = Pick<ParallelModel, 'providerID' | 'modelID' | 'displayName' | 'variant'>

export type PlannedLane = {
  model: LaneModel
  prompt: string
  /** "g1", "g2" where there are several prompts. */
  runGroup?: string
  /** Where the model makes several attempts at one prompt. */
  index?: number
}

export function planLanes(draft: ParallelDraft): PlannedLane[] {
  return draft.variants.flatMap(({ text, models }, position) => {
    const runGroup = draft.variants.length > 1 ? `g${position + 1}` : undefined
    const attempts = models.flatMap(({ count, ...model }) => Array.from({ length: count }, () => model))
    return attempts.map((model, place): PlannedLane => {
      const isSame = (other: LaneModel) => other.providerID === model.providerID && other.modelID === model.modelID
      const index = attempts.filter(isSame).length > 1 ? attempts.slice(0, place + 1).filter(isSame).length : undefined
      return { model, prompt: text, runGroup, index }
    })
  })
}

/** `letter`: of the prompt that it is about, where there are several. */
export type LaunchGap = { what: 'words' | 'model'; letter?: string } | { what: 'attempts'; letter?: undefined }

/** Each prompt needs words and a model, and there has to be something to compare. Null: nothing is missing. */
export function findLaunchGap(draft: ParallelDraft): LaunchGap | null {
  const gapOf = ({ text, models }: ParallelDraft['variants'][number]) => (!text.trim() ? 'words' : models.length === 0 ? 'model' : null)
  const place = draft.variants.findIndex((variant) => gapOf(variant) !== null)
  if (place >= 0)
    return { what: gapOf(draft.variants[place]!)!, ...(draft.variants.length > 1 && { letter: runGroupLetter(`g${place + 1}`) }) }
  return countAttempts(draft) > 1 ? null : { what: 'attempts' }
}

/** For one more attempt of the model at the same prompt. Some of those before it may be gone: no two get the same number. */
export function findNextIndex(
  others: readonly Pick<MultirunMetadata, 'providerID' | 'modelID' | 'runGroup' | 'index'>[],
  wanted: LaneModel,
  runGroup?: string,
): number | undefined {
  const same = others.filter(
    (other) => other.runGroup === runGroup && other.providerID === wanted.providerID && other.modelID === wanted.modelID,
  )
  return same.length > 0 ? Math.max(...same.map(({ index = 1 }) => index)) + 1 : undefined
}

type NamedLane = Pick<PlannedLane, 'model' | 'runGroup' | 'index'>

export function titleOfLane({ model, runGroup, index }: NamedLane, runTitle: string): string {
  const name = (model.displayName || model.modelID) + (index ? ` #${index}` : '')
  return [name, runGroup && runGroupLetter(runGroup), runTitle].filter(Boolean).join(' · ')
}

/** Of its branch and its worktree. */
export function nameOfLane({ model, runGroup, index }: NamedLane, groupSlug: string): string {
  const ofModel = `${slugOf(model.providerID)}-${slugOf(model.modelID)}`.slice(0, longestModelSlug)
  return [runGroup, groupSlug, ofModel, index].filter(Boolean).join('/')
}
