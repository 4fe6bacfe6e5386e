/*
 * Keeps a fixed table of scripted models, where each entry pairs the facts a client may see with
 * the pace at which the model writes. The `model` helper lays the facts of an entry over shared
 * defaults. The table is then read in two ways: `demonstrationModels` gives out the facts alone,
 * and `paceOf` finds the pace for a provider and model id. Nothing here changes after the module
 * has loaded.
 */
import type { ModelInfo, ModelRef, ProviderInfo } from '@opencode/client'

/** How a demonstration model writes. */
export type ModelPace = {
  /** Text pieces a second; 0 writes everything at once. */
  piecesPerSecond: number
  /** Milliseconds before the first piece of a step. */
  delay: number
  /**
   * In the table below this is true for exactly the models that offer variants of reasoning
   * effort.
   */
  thinks: boolean
  /** Factor for every wait that a script or one of its programs makes. */
  waits: number
}

/**
 * The pace stays beside the info and not inside it, so the exported list of models does not carry
 * it.
 */
type DemonstrationModel = { info: ModelInfo; pace: ModelPace }

/** `machineCredentials`: nothing has to be connected for it. */
export const demonstrationProvider: ProviderInfo & { machineCredentials: boolean } = {
  id: 'demonstration',
  name: 'Demonstration',
  activation: 'enabled',
  package: 'morvalen/demonstration',
  machineCredentials: true,
}

/** Providers that offer their models only once an account is connected. They show how that goes; no service is behind them. */
export const connectableProviders: ProviderInfo[] = [
  { id: 'lantern', integrationID: 'lantern', name: 'Lantern (scripted)', activation: 'auto', package: 'morvalen/demonstration' },
  { id: 'harbour', integrationID: 'harbour', name: 'Harbour (scripted)', activation: 'auto', package: 'morvalen/demonstration' },
]

/**
 * A date without a time is read as midnight UTC, in milliseconds. The catalog sorts by subtracting
 * these numbers, so a date that cannot be parsed would give NaN and upset the order.
 */
const released = (date: string) => ({ released: Date.parse(date) })
/**
 * Both cache prices follow from the input price: price(3, 15) reads from the cache for 0.3 and
 * writes to it for 3.75.
 */
const price = (input: number, output: number) => ({ input, output, cache: { read: input / 10, write: input * 1.25 } })

/**
 * Several models share this one array. A model that needs more variants spreads it into a new
 * array, as "thorough" does, because pushing to it would change the others too.
 */
const thinking: ModelInfo['variants'] = [
  { id: 'low', settings: { reasoningEffort: 'low' } },
  { id: 'medium', settings: { reasoningEffort: 'medium' } },
  { id: 'high', settings: { reasoningEffort: 'high' } },
]

/**
 * The id serves as `modelID` too, and the provider's id as the family, unless the facts say
 * otherwise.
 */
function model(
  providerID: string,
  id: string,
  facts: Pick<ModelInfo, 'name' | 'cost' | 'time' | 'limit'> & Partial<ModelInfo>,
  pace: ModelPace,
): DemonstrationModel {
  // The facts come last and replace defaults whole, not field by field. "plain" takes only text,
  // yet has to repeat `tools` and `output`, or they would be lost.
  const info: ModelInfo = {
    id,
    modelID: id,
    providerID,
    family: providerID,
    variants: [],
    status: 'active',
    enabled: true,
    capabilities: { tools: true, input: ['text', 'image', 'pdf'], output: ['text'] },
    ...facts,
  }
  return { info, pace }
}

/**
 * The first entry is also the fallback of `paceOf`, so moving another one to the top changes how
 * unknown models write. The id "steady" is named as the default model in models.ts.
 */
const models: DemonstrationModel[] = [
  model(
    'demonstration',
    'steady',
    {
      name: 'Steady',
      variants: thinking,
      compatibility: { reasoningField: 'reasoning' },
      time: released('2026-09-01'),
      cost: [price(3, 15)],
      limit: { context: 200_000, output: 64_000 },
    },
    { piecesPerSecond: 60, delay: 500, thinks: true, waits: 1 },
  ),
  model(
    'demonstration',
    'swift',
    {
      name: 'Swift',
      time: released('2026-10-15'),
      cost: [price(0.25, 1.25)],
      limit: { context: 128_000, output: 32_000 },
    },
    { piecesPerSecond: 200, delay: 150, thinks: false, waits: 0.5 },
  ),
  model(
    'demonstration',
    'thorough',
    {
      name: 'Thorough',
      variants: [...thinking, { id: 'max', settings: { reasoningEffort: 'max' } }],
      compatibility: { reasoningField: 'reasoning' },
      time: released('2026-06-20'),
      cost: [price(5, 25), { tier: { type: 'context', size: 200_000 }, ...price(10, 37.5) }],
      limit: { context: 1_000_000, input: 900_000, output: 128_000 },
    },
    { piecesPerSecond: 25, delay: 1500, thinks: true, waits: 1 },
  ),
  model(
    'demonstration',
    'plain',
    {
      name: 'Plain',
      status: 'deprecated',
      capabilities: { tools: true, input: ['text'], output: ['text'] },
      time: released('2025-02-01'),
      cost: [price(0, 0)],
      limit: { context: 32_000, output: 4_000 },
    },
    { piecesPerSecond: 40, delay: 400, thinks: false, waits: 1 },
  ),
  model(
    'demonstration',
    'instant',
    {
      name: 'Instant',
      variants: thinking,
      compatibility: { reasoningField: 'reasoning' },
      status: 'beta',
      time: released('2026-01-10'),
      cost: [price(1, 5)],
      limit: { context: 200_000, output: 64_000 },
    },
    { piecesPerSecond: 0, delay: 0, thinks: true, waits: 0 },
  ),
  model(
    'lantern',
    'lantern-2',
    {
      name: 'Lantern 2',
      variants: thinking,
      time: released('2026-08-12'),
      cost: [price(2, 10)],
      limit: { context: 256_000, output: 32_000 },
    },
    { piecesPerSecond: 80, delay: 400, thinks: true, waits: 1 },
  ),
  model(
    'harbour',
    'harbour-small',
    {
      name: 'Harbour Small',
      time: released('2026-05-05'),
      cost: [price(0.1, 0.4)],
      limit: { context: 64_000, output: 8_000 },
    },
    { piecesPerSecond: 120, delay: 200, thinks: false, waits: 1 },
  ),
]

export const demonstrationModels = models.map((entry) => entry.info)

/** Every other model writes like the first one: there is none behind it anyway. */
export function paceOf(ref: ModelRef): ModelPace {
  // The variant plays no part in the match. A configured model that is not in the table gets the
  // pace of "steady": 60 pieces a second after 500 ms.
  return (models.find(({ info }) => info.providerID === ref.providerID && info.id === ref.id) ?? models[0]!).pace
}
