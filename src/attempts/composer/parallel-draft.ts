import { findProviderModel, type ProviderRecord } from '../../config/models/provider-records'
import { isAutoModel } from '../../contract/auto-model'

// What the parallel composer holds beside the text: the prompts and the models that get each of them.

export type ParallelModel = {
  providerID: string
  modelID: string
  displayName?: string
  /** The thinking variant. */
  variant?: string
  /** How many attempts it makes. */
  count: number
}

/** Two with the same provider, model and thinking variant are one, which makes more attempts. */
export type ParallelVariant = { text: string; models: readonly ParallelModel[] }

export type JudgeChoice = Pick<ParallelModel, 'providerID' | 'modelID' | 'displayName' | 'variant'>

export type ParallelDraft = {
  variants: readonly ParallelVariant[]
  /** The prompt that the composer shows: its newest text is there. */
  active: number
  /** Each attempt gets a worktree of its own. */
  isolate: boolean
  /** Where the worktrees begin; empty: where the draft's folder stands. */
  baseBranch: string
  /** In place of the project's own; null: those. */
  setupCommands: readonly string[] | null
  /** The project for which these two were chosen. */
  projectId?: string
  /** Makes one result of all as soon as they are done. */
  judge: JudgeChoice | null
}

export function createParallelDraft(model: JudgeChoice | null): ParallelDraft {
  const models = model && !isAutoModel(model.providerID, model.modelID) ? [{ ...model, count: 1 }] : []
  return { variants: [{ text: '', models }], active: 0, isolate: true, baseBranch: '', setupCommands: null, judge: null }
}

/** Where attempts begin is chosen for one launch: nobody means it for the next one. */
export function withoutStart(draft: ParallelDraft): ParallelDraft {
  return { ...draft, baseBranch: '', setupCommands: null }
}

/** The same attempts in this project, which has other branches and commands than the one before. Null: nobody knows yet which it is. */
export function fitToProject(draft: ParallelDraft, projectId: string | null): ParallelDraft {
  return projectId === null || draft.projectId === projectId ? draft : { ...withoutStart(draft), projectId }
}

export function countAttempts({ variants }: ParallelDraft): number {
  return variants.flatMap(({ models }) => models).reduce((sum, { count }) => sum + count, 0)
}

/** Drafts are kept for long, and an attempt by a model that nobody offers any more would never answer. Without `providers` nothing is known yet. */
export function findGoneModel({ variants, judge }: ParallelDraft, providers: readonly ProviderRecord[]): JudgeChoice | undefined {
  if (providers.length === 0) return undefined
  const chosen: JudgeChoice[] = [...variants.flatMap(({ models }) => models), ...(judge ? [judge] : [])]
  return chosen.find(({ providerID, modelID }) => !findProviderModel(providers, providerID, modelID))
}

// ---- the models of the prompt that shows

function changeModels(draft: ParallelDraft, change: (models: readonly ParallelModel[]) => readonly ParallelModel[]): ParallelDraft {
  const { variants, active } = draft
  return { ...draft, variants: variants.with(active, { ...variants[active]!, models: change(variants[active]!.models) }) }
}

const isSameModel = (one: JudgeChoice, other: JudgeChoice) => {
  return one.providerID === other.providerID && one.modelID === other.modelID && one.variant === other.variant
}

export function addModel(draft: ParallelDraft, model: JudgeChoice): ParallelDraft {
  if (isAutoModel(model.providerID, model.modelID)) return draft
  return changeModels(draft, (models) => mergeModels([...models, { ...model, count: 1 }]))
}

export function setModelVariant(draft: ParallelDraft, position: number, variant: string | undefined): ParallelDraft {
  return changeModels(draft, (models) => mergeModels(models.with(position, { ...models[position]!, variant })))
}

/** With the last attempt the model goes. */
export function changeCount(draft: ParallelDraft, position: number, by: 1 | -1): ParallelDraft {
  return changeModels(draft, (models) => {
    const model = models[position]!
    return models.with(position, { ...model, count: model.count + by }).filter(({ count }) => count > 0)
  })
}

function mergeModels(models: readonly ParallelModel[]): ParallelModel[] {
  const merged: ParallelModel[] = []
  for (const model of models) {
    const place = merged.findIndex((other) => isSameModel(other, model))
    if (place < 0) merged.push(model)
    else merged[place] = { ...merged[place]!, count: merged[place]!.count + model.count }
  }
  return merged
}

// ---- the prompts. `text`: what the composer holds at the moment. Answered with what it is to show.

type Shown = { draft: ParallelDraft; text: string }

export function keepText(draft: ParallelDraft, text: string): ParallelDraft {
  return { ...draft, variants: draft.variants.with(draft.active, { ...draft.variants[draft.active]!, text }) }
}

export function addVariant(before: ParallelDraft, text: string): Shown {
  const draft = keepText(before, text)
  return { draft: { ...draft, variants: [...draft.variants, draft.variants[draft.active]!], active: draft.variants.length }, text }
}

export function switchVariant(before: ParallelDraft, text: string, position: number): Shown {
  const draft = keepText(before, text)
  return { draft: { ...draft, active: position }, text: draft.variants[position]!.text }
}

export function removeVariant(before: ParallelDraft, text: string, position: number): Shown {
  const draft = keepText(before, text)
  if (draft.variants.length === 1) return { draft, text }
  const variants = draft.variants.toSpliced(position, 1)
  const active = Math.min(position <= draft.active ? Math.max(draft.active - 1, 0) : draft.active, variants.length - 1)
  return { draft: { ...draft, variants, active }, text: variants[active]!.text }
}
