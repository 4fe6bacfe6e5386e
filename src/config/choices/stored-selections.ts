import { z } from 'zod'
import { definedOnly } from '../../lib/defined-only'

// How the selection store lies in the browser's storage: maps as lists of pairs, the newest last.

/** A damaged field reads as a missing one; the others count. */
const optional = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

function map<Value extends z.ZodType>(value: Value) {
  const pairs = z.array(z.tuple([z.string(), value]))
  return pairs.transform((read): ReadonlyMap<string, z.output<Value>> => new Map(read as [string, z.output<Value>][]))
}

const model = z.object({ providerId: z.string(), modelId: z.string() })

/** Empty stands for what the window has yet to learn, and nobody would tell it to a later page. */
const known = optional(z.string().min(1))
/** What a message was sent with. A field is gone once the session has reported it. `model`: "provider/model#variant". */
const sentChoice = z.object({ id: z.string(), agent: known, model: known })
export type SentChoice = z.output<typeof sentChoice>

const selections = z.object({
  sessionModelSelections: optional(map(model)),
  sessionAgentSelections: optional(map(z.string())),
  sessionFollowedAgents: optional(map(z.string())),
  sessionFollowedModels: optional(map(z.string())),
  sessionSentChoices: optional(map(z.array(sentChoice))),
  sessionAgentModelSelections: optional(map(map(model))),
  agentModelVariantSelections: optional(map(map(map(z.string().nullable())))),
  lastUsedProvider: optional(z.object({ providerID: z.string(), modelID: z.string() })),
})
type Selections = z.output<typeof selections>
type MapField = Exclude<keyof Selections, 'lastUsedProvider'>

export type StoredSelections = { [Field in MapField]: unknown[] } & { lastUsedProvider: Selections['lastUsedProvider'] | null }

export function readStoredSelections(stored: unknown): Selections {
  return definedOnly(selections.safeParse(stored).data ?? {})
}

const mostEntries = 150
const mapFields = Object.keys(selections.shape).filter((field) => field !== 'lastUsedProvider') as MapField[]

type SelectionState = { [Field in MapField]: ReadonlyMap<string, unknown> } & Pick<StoredSelections, 'lastUsedProvider'>

const picked = new Map<MapField, { from: ReadonlyMap<string, unknown>; pairs: unknown[] }>()

/** A map that did not change answers the same list: only changed fields are written. */
export function pickStoredSelections(state: SelectionState): StoredSelections {
  const maps = mapFields.map((field) => {
    const from = state[field]
    const known = picked.get(field)
    const pairs = known?.from === from ? known.pairs : toPairs(from).slice(-mostEntries)
    picked.set(field, { from, pairs })
    return [field, pairs]
  })
  return { ...Object.fromEntries(maps), lastUsedProvider: state.lastUsedProvider }
}

function toPairs(from: ReadonlyMap<string, unknown>): unknown[] {
  return [...from].map(([key, value]) => [key, value instanceof Map ? toPairs(value) : value])
}
