import { z } from 'zod'

// The calls below /api/morvalen/routing. A classifier sorts prompts into the user's categories, each of which names a model.
// The classifier also judges the permission requests of sessions in the mode "safety".

const name = z.string().min(1)
const routedModel = z.object({ providerID: name, modelID: name })

const routingCategory = z.object({
  id: name,
  builtin: z.boolean(),
  enabled: z.boolean(),
  name: z.string().max(60),
  description: z.string().max(2000),
  /** Null: the fallback's. */
  model: routedModel.nullable(),
  variant: name.nullable(),
  agent: name.nullable(),
})
export type RoutingCategory = z.output<typeof routingCategory>

/** PUT /config. */
export const routingConfig = z.object({
  enabled: z.boolean(),
  fallback: z.object({ model: routedModel, variant: name.nullable() }).nullable(),
  categories: z.array(routingCategory).refine((list) => new Set(list.map(({ id }) => id)).size === list.length),
})
export type RoutingConfig = z.output<typeof routingConfig> & {
  /** Missing: the server does not offer it. */
  preserveCache?: boolean
}

/** In the order in which they stand in for one that does not work. */
export const classifierSources = ['zen-promo', 'zen-key', 'openrouter', 'vercel', 'brightloom', 'custom'] as const
export type ClassifierSource = (typeof classifierSources)[number]

/** PUT /classifier. */
export const classifierChoice = z.object({ source: z.enum([...classifierSources, 'off']) })

/** What a header can carry. */
const secret = z
  .string()
  .trim()
  .regex(/^[!-~]*$/)

/** PUT /custom-endpoint. Without a key the stored one stays, as long as the address does. */
export const classifierEndpointDraft = z.object({ url: z.string().trim(), model: z.string().trim().min(1), key: secret.optional() })
export type ClassifierEndpointDraft = z.output<typeof classifierEndpointDraft>

/** POST /test. Without an endpoint the source in use is tested. */
export const classifierTest = z.object({ endpoint: classifierEndpointDraft.optional() })

export type ClassifierTrouble = {
  reason: 'unavailable' | 'timeout' | 'unparsable' | 'network' | 'http'
  message?: string
  status?: number
}

export type ClassifierTestResult =
  | { ok: true; source: ClassifierSource; model: string; ms: number }
  | ({ ok: false; source: ClassifierSource | null } & ClassifierTrouble)

export type ClassifierState = {
  selected: ClassifierSource | 'off'
  /** The one in use; null: none works. */
  effective: ClassifierSource | null
  sources: { id: ClassifierSource; usable: boolean }[]
}

/** The key is never read back. */
export type CustomClassifierEndpoint = { url: string; model: string; keyPresent: boolean; pinned: boolean }

/** The agent that a category has given a session for one prompt, and the session's own, which comes back with the next one. */
export const lentAgent = z.object({ agent: name, own: name })
export type LentAgent = z.output<typeof lentAgent>

/** What every call but the test answers. */
export type RoutingAnswer = {
  /** The server offers routing and classification. */
  available: boolean
  /** The automatic model can be used. */
  autoReady: boolean
  config: RoutingConfig
  builtins: { id: string; name: string; description: string }[]
  classifier: ClassifierState | null
  customEndpoint: CustomClassifierEndpoint | null
  enterpriseMode: boolean
  /** By session. */
  lentAgents: Record<string, LentAgent>
}
