/*
 * Builds the list of slash commands for a chat and filters it by what is typed. The composer's own
 * commands that suit the chat are put before those that are served, then both are merged so that a
 * name appears once, with the fields of one entry filled up from the other. The search and the
 * choice of icons work on the finished suggestions.
 */
import { foldText } from '../../../lib/fold-text'
import { definedOnly } from '../../../lib/defined-only'
import { type CommandRecord, isBuiltInCommand } from '../../../config/catalogues/commands-store'
import type { Translate, TranslationKey } from '../../../i18n/translate'
import { readWords } from '../../../i18n/words'
import { fuzzyFilter } from '../../../ui/fuzzy'
import type { IconName } from '../../../ui/icons/icon'
import { hasRoomFor } from '../../../shell/chat/composer-commands'
import { isCoveredCommandName, listOwnCommands } from './built-in-commands'

export type CommandSuggestion = {
  id: string
  /** Without the slash. */
  name: string
  source: 'morvalen' | 'opencode'
  description?: string
  isBuiltIn?: boolean
  scope?: string
  agent?: string
}

/** Of the chat's own commands. */
const descriptionKeys: Record<string, TranslationKey> = {
  init: 'chat.commandAutocomplete.command.initDescription',
  undo: 'chat.commandAutocomplete.command.undoDescription',
  redo: 'chat.commandAutocomplete.command.redoDescription',
  timeline: 'chat.commandAutocomplete.command.timelineDescription',
  compact: 'chat.commandAutocomplete.command.compactDescription',
  btw: 'chat.commandAutocomplete.command.btwDescription',
  fork: 'chat.commandAutocomplete.command.forkDescription',
  summary: 'chat.commandAutocomplete.command.summaryDescription',
  'workspace-review': 'chat.commandAutocomplete.command.workspaceReviewDescription',
  'plan-feature': 'chat.commandAutocomplete.command.featurePlanDescription',
  'catch-up': 'chat.commandAutocomplete.command.catchUpDescription',
  debug: 'chat.commandAutocomplete.command.debugDescription',
  weigh: 'chat.commandAutocomplete.command.weighDescription',
  explore: 'chat.commandAutocomplete.command.exploreDescription',
  'craft-goal': 'chat.commandAutocomplete.command.craftGoalDescription',
  'schedule-task': 'chat.commandAutocomplete.command.scheduleTaskDescription',
}

export function listCommandSuggestions(
  commands: readonly CommandRecord[],
  chat: 'session' | 'draft' | 'side' | 'none',
  t: Translate,
): CommandSuggestion[] {
  // Only prompts are taken out here, not what the chat has no use for: a side chat offers none of
  // these commands, but still needs their names to hide the served ones that are called the same.
  const own = listOwnCommands().filter(({ name, isPrompt }) => !isPrompt || !commands.some((command) => command.name === name))
  const offered = own.filter((command) => {
    return hasRoomFor(command) && (chat === 'session' || (chat === 'draft' && command.worksInDraft))
  })
  // On the side they would be about the session behind it.
  const served = chat === 'side' ? commands.filter(({ name }) => !own.some((command) => command.name === name)) : commands
  /** The composer's own runs in its place, and not by that agent. */
  const isCovered = (name: string) => isCoveredCommandName(name) && offered.some((command) => command.name === name)
  return mergeCommandLists(
    offered.map(({ name, descriptionKey, isBuiltIn = false }) => {
      // The chat's own commands carry no descriptionKey, so a new one needs an entry in
      // descriptionKeys; the compiler doesn't ask for it.
      return {
        id: `morvalen:${name}`,
        name,
        source: 'morvalen',
        description: readWords(descriptionKey ?? descriptionKeys[name]!, t),
        isBuiltIn,
      }
    }),
    served.map(({ name, description, scope, agent }) => {
      // A command with a scope is not marked as built in, whatever its name, and so has the lower
      // precedence in the merge.
      return {
        id: `opencode:${name}`,
        name,
        source: 'opencode',
        description,
        ...(!isCovered(name) && { scope, agent }),
        isBuiltIn: !scope && isBuiltInCommand({ name }),
      }
    }),
  )
}

/** One row for each name, in the place where it came first. Built-in commands say what stands in it. */
function mergeCommandLists(builtIns: readonly CommandSuggestion[], served: readonly CommandSuggestion[]): CommandSuggestion[] {
  const merged = new Map<string, { command: CommandSuggestion; precedence: number }>()
  const entries = [
    ...builtIns.map((command) => ({ command, precedence: 1 })),
    ...served.map((command) => ({ command, precedence: command.isBuiltIn ? 1 : 0 })),
  ]
  for (const entry of entries) {
    // The first entry of a name meets itself here. After that only a higher precedence wins: the
    // composer's 'init' (1) stays primary over a served 'init' (0 or 1), which merely fills in
    // fields such as scope. A Map keeps the place of a key that is set again, so a later winner
    // doesn't move the row.
    const earlier = merged.get(entry.command.name) ?? entry
    const [primary, other] = entry.precedence > earlier.precedence ? [entry, earlier] : [earlier, entry]
    // Spread as it is, a description that is undefined in the primary command would wipe out the
    // other's.
    merged.set(entry.command.name, { command: { ...other.command, ...definedOnly(primary.command) }, precedence: primary.precedence })
  }
  return [...merged.values()].map(({ command }) => command)
}

/** What fits by its name, best first; then what only has the query in its description. */
export function filterSuggestions<Item extends { name: string; description?: string }>(items: readonly Item[], query: string): Item[] {
  const named = fuzzyFilter(items, query, ({ name }) => [name])
  const wanted = foldText(query.trim())
  // A query such as 'un' is looked for in names alone; from three characters on, descriptions
  // count too. Items already found by name are left out, so that they aren't listed twice.
  const described =
    wanted.length < 3 ? [] : items.filter((item) => !named.includes(item) && foldText(item.description ?? '').includes(wanted))
  return [...named, ...described]
}

/**
 * In a plain object, a served command called 'constructor' would find an inherited member instead
 * of no icon.
 */
const icons = new Map<string, IconName>(
  Object.entries({
    init: 'file',
    undo: 'arrow-go-back',
    redo: 'arrow-go-forward',
    timeline: 'time',
    compact: 'scissors',
    review: 'search-eye',
    test: 'terminal-box',
    build: 'terminal-box',
    run: 'terminal-box',
  } as const),
)

export function commandIconFor({ name, isBuiltIn }: CommandSuggestion): IconName {
  return icons.get(name) ?? (isBuiltIn ? 'flashlight' : 'command')
}
