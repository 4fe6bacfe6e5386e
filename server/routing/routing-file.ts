import { join } from 'node:path'
import { z } from 'zod'
import { classifierChoice, classifierEndpointDraft, routingConfig, type RoutingAnswer } from '../../src/contract/routing'
import { JsonFile } from '../storage/json-file'

export const builtInCategories: RoutingAnswer['builtins'] = [
  { id: 'quick', name: 'Quick', description: 'A short question, a look-up, or a small change whose place and content are clear.' },
  { id: 'coding', name: 'Coding', description: 'Everyday work on code: a feature, a fix, tests or a clean-up in a few files.' },
  { id: 'hard', name: 'Hard problems', description: 'Design, a change across many files, or a fault whose cause is unknown.' },
  { id: 'writing', name: 'Writing', description: 'Documentation, explanations, summaries and other texts for people.' },
]

const storedRouting = z.object({
  config: routingConfig,
  source: classifierChoice.shape.source,
  endpoint: classifierEndpointDraft.nullable(),
})
export type StoredRouting = z.output<typeof storedRouting>
export type RoutingFile = JsonFile<StoredRouting>

/** No prompt and no command goes to a classifier before the user has chosen one. */
const untouched: StoredRouting = {
  config: {
    enabled: false,
    fallback: null,
    categories: builtInCategories.map((one) => ({ ...one, builtin: true, enabled: true, model: null, variant: null, agent: null })),
  },
  source: 'off',
  endpoint: null,
}

/** The file holds secrets, and only the user can read it. */
export function openRoutingFile(dataDirectory: string): Promise<RoutingFile> {
  return JsonFile.open(join(dataDirectory, 'routing.json'), untouched, storedRouting.parse)
}
