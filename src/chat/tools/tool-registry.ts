/*
 * Holds what the chat knows about each tool: its name, its category, the language of its output
 * and its input fields. Lookups go by the normalized name, and a tool without an entry gets one
 * made on the spot from its extension's title or its own name. Names are translated when they are
 * read, not when the table is built. Components should take the name through the hook, which also
 * draws them again when an extension enters its tools.
 */
import { translateNow } from '../../i18n/translate-now'
import { capitalize } from '../../lib/capitalize'
import { normalizeToolName, type ToolName } from '../../lib/tool-names'
import { useExtensionTools } from '../../shell/chat/extension-tools'

export type ToolInputField = { key: string; label: string; type: 'file' | 'text' | 'code' | 'command' | 'pattern'; language?: string }

export type ToolDisplayInfo = {
  displayName: string
  category: 'file' | 'code' | 'system' | 'search' | 'ai' | 'web'
  /** "auto": that of the file the call is about. */
  outputLanguage: 'auto' | 'diff' | 'json' | 'text' | 'markdown'
  inputFields: ToolInputField[]
}

/**
 * A short form for the table below; `entry` turns it into a `ToolInputField`.
 */
type Field = [key: string, label: string, type?: ToolInputField['type'], language?: string]

/** Two tools with one name. */
type NamedTool = Exclude<ToolName, 'structuredoutput'>

/**
 * A text is the key of a translated name, while `{ unknown }` carries a name to be shown as it is.
 */
function entry(
  tool: NamedTool | { unknown: string },
  category: ToolDisplayInfo['category'],
  outputLanguage: ToolDisplayInfo['outputLanguage'],
  ...fields: Field[]
): ToolDisplayInfo {
  // A field without a type is plain text. The `language` key is left out entirely when there is
  // none, instead of being set to undefined.
  const inputFields = fields.map(([key, label, type = 'text', language]) => ({ key, label, type, ...(language && { language }) }))
  return {
    // Read anew each time, as the language may change.
    get displayName() {
      // This sits in a getter, so copying an entry with a spread would fix the name in the
      // language of that moment.
      return typeof tool === 'string' ? translateNow(`chat.toolName.${tool}`) : tool.unknown
    },
    category,
    outputLanguage,
    inputFields,
  }
}

/**
 * Shared by several tools, so a change to one of these reaches every entry that uses it.
 * `filePath` and `folder` read the same key and differ only in their label.
 */
const filePath: Field = ['path', 'File Path', 'file']
const folder: Field = ['path', 'Directory', 'file']
const pattern: Field = ['pattern', 'Pattern', 'pattern']
const query: Field = ['query', 'Search Query']
const session: Field = ['sessionID', 'Session']

/**
 * The `Record` type demands an entry for each `ToolName`, so a new name there doesn't compile
 * until it is described here. Both spellings of the structured output tool share one translated
 * name.
 */
const toolDisplayRegistry: Readonly<Record<ToolName, ToolDisplayInfo>> = {
  read: entry('read', 'file', 'auto', filePath, ['offset', 'Start Line'], ['limit', 'Lines to Read']),
  write: entry('write', 'file', 'auto', filePath, ['content', 'Content', 'code']),
  edit: entry(
    'edit',
    'file',
    'diff',
    filePath,
    ['oldString', 'Find', 'code'],
    ['newString', 'Replace', 'code'],
    ['replaceAll', 'Replace All'],
  ),
  patch: entry('patch', 'file', 'diff', ['patchText', 'Patch', 'code', 'diff']),
  execute: entry('execute', 'code', 'json', ['code', 'Script', 'code', 'javascript']),
  shell: entry(
    'shell',
    'system',
    'text',
    ['command', 'Command', 'command', 'bash'],
    ['description', 'Description'],
    ['timeout', 'Timeout (ms)'],
    ['background', 'Background'],
  ),
  grep: entry(
    'grep',
    'search',
    'text',
    pattern,
    folder,
    ['include', 'Include Pattern', 'pattern'],
    ['literal', 'Literal Match'],
    ['caseSensitive', 'Case Sensitive'],
  ),
  glob: entry('glob', 'search', 'text', pattern, folder),
  subagent: entry('subagent', 'ai', 'markdown', ['description', 'Task'], ['prompt', 'Instructions'], ['agent', 'Agent']),
  webfetch: entry('webfetch', 'web', 'auto', ['url', 'URL'], ['format', 'Format'], ['timeout', 'Timeout']),
  websearch: entry('websearch', 'web', 'markdown', query, ['numResults', 'Results Count'], ['type', 'Search Type']),
  codesearch: entry('codesearch', 'web', 'markdown', query, ['tokensNum', 'Tokens']),
  skill: entry('skill', 'ai', 'markdown', ['id', 'Skill']),
  todo: entry('todo', 'ai', 'text', ['todos', 'Tasks', 'code', 'json']),
  session_rename: entry('session_rename', 'system', 'json', ['title', 'Title'], session),
  session_move: entry('session_move', 'system', 'json', ['directory', 'Directory', 'file'], session),
  models: entry('models', 'system', 'json', ['search', 'Search'], ['provider', 'Provider']),
  question: entry('question', 'ai', 'text', ['questions', 'Questions', 'code', 'json']),
  morvalen: entry('morvalen', 'system', 'json'),
  morvalen_web: entry('morvalen_web', 'system', 'json'),
  morvalen_memory: entry('morvalen_memory', 'system', 'json'),
  morvalen_knowledge: entry('morvalen_knowledge', 'system', 'json'),
  morvalen_notify: entry('morvalen_notify', 'system', 'json'),
  morvalen_render: entry('morvalen_render', 'system', 'json'),
  plan_enter: entry('plan_enter', 'ai', 'text'),
  plan_exit: entry('plan_exit', 'ai', 'text'),
  StructuredOutput: entry('StructuredOutput', 'ai', 'json'),
  structuredoutput: entry('StructuredOutput', 'ai', 'json'),
}

/**
 * A map finds only what was put in. Indexing the object with a tool called `constructor` would
 * find what every object inherits.
 */
const entries = new Map<string, ToolDisplayInfo>(Object.entries(toolDisplayRegistry))

/** Also for tools of extensions, and for those that nobody here knows. */
export function getToolDisplayInfo(toolName: string): ToolDisplayInfo {
  // Extensions are keyed by the raw name. The result is used only if the table has no entry, so an
  // extension can't rename a tool that is listed there.
  const unknown = useExtensionTools.getState()[toolName]?.title ?? humanizeToolName(toolName)
  // An unknown tool gets a new object at each call, so don't rely on its identity, for instance in
  // the dependencies of an effect.
  return entries.get(normalizeToolName(toolName)) ?? entry({ unknown }, 'system', 'text')
}

/** The name to show. Extensions enter theirs a moment after the first messages are drawn. */
export function useToolName(toolName: string): string {
  // The value is not used. The call subscribes the component, which is then drawn again when this
  // tool's extension enters or leaves. `getToolDisplayInfo` reads the same store without
  // subscribing.
  useExtensionTools(({ [toolName]: tool }) => tool)
  return getToolDisplayInfo(toolName).displayName
}

export function humanizeToolName(name: string): string {
  // A run of separators becomes one space, so `mcp__github__create_issue` reads "Mcp github create
  // issue".
  return capitalize(name.trim().replace(/[\s_-]+/g, ' '))
}
