import type { RoutingAnswer, RoutingCategory } from '../../../contract/routing'
import type { Translate } from '../../../i18n/translate'
import type { RoutingChange } from './routing-edits'

// Changes of the list of categories. Each finds its category anew: another window may have changed the list.

type BuiltIn = RoutingAnswer['builtins'][number]

export function changeCategory(id: string, patch: Partial<RoutingCategory>): RoutingChange {
  return (config) => ({ ...config, categories: config.categories.map((one) => (one.id === id ? { ...one, ...patch } : one)) })
}

export function removeCategory(id: string): RoutingChange {
  return (config) => ({ ...config, categories: config.categories.filter((one) => one.id !== id) })
}

export function addCategory(category: RoutingCategory): RoutingChange {
  return (config) => {
    const isThere = config.categories.some(({ id }) => id === category.id)
    return isThere ? config : { ...config, categories: [...config.categories, category] }
  }
}

const untouched = { enabled: true, model: null, variant: null, agent: null }

/** The server's own categories, in the language of the window until somebody words them anew. */
export function wordsOf({ name, description }: Words, template: BuiltIn | null, t: Translate): Words {
  const id = template?.id ?? ''
  if (name !== template?.name || description !== template.description || !isWorded(id)) return { name, description }
  return { name: t(`settings.routing.builtin.${id}.name`), description: t(`settings.routing.builtin.${id}.description`) }
}

type Words = Pick<RoutingCategory, 'name' | 'description'>

const worded = ['quick', 'coding', 'hard', 'writing'] as const
const isWorded = (id: string): id is (typeof worded)[number] => (worded as readonly string[]).includes(id)

/** As it was at first. */
export function builtInCategory(template: BuiltIn): RoutingCategory {
  return { ...template, ...untouched, builtin: true }
}

export function newCategory(name: string, taken: readonly string[]): RoutingCategory {
  return { ...untouched, id: freeId(name, taken), name, description: '', builtin: false }
}

/** Ids are for people who read the file. They stay when the name is changed. */
function freeId(name: string, taken: readonly string[]): string {
  const base =
    name
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, '-')
      .replace(/^-+|-+$/g, '') || `category-${Date.now()}`
  let id = base
  for (let count = 2; taken.includes(id); count += 1) id = `${base}-${count}`
  return id
}
