import { capitalize } from '../../lib/capitalize'
import { normalizeToolName, type ToolName } from '../../lib/tool-names'

export type ToolInputField = { key: string; label: string; type: 'file' | 'text' | 'code' | 'command' | 'pattern'; language?: string }

export type ToolDisplayInfo = {
  displayName: string
  category: 'file' | 'code' | 'system' | 'search' | 'ai' | 'web'
  /** "auto": that of the file the call is about. */
  outputLanguage: 'auto' | 'diff' | 'json' | 'text' | 'markdown'
  inputFields: ToolInputField[]
}

type Field = [key: string, label: string, type?: ToolInputField['type'], language?: string]

function entry(
  displayName: string,
  category: ToolDisplayInfo['category'],
  outputLanguage: ToolDisplayInfo['outputLanguage'],
  ...fields: Field[]
): ToolDisplayInfo {
  const inputFields = fields.map(([key, label, type = 'text', language]) => ({ key, label, type, ...(language && { language }) }))
  return { displayName, category, outputLanguage, inputFields }
}

const filePath: Field = ['path', 'File Path', 'file']
const folder: Field = ['path', 'Directory', 'file']
const pattern: Field = ['pattern', 'Pattern', 'pattern']
const query: Field = ['query', 'Search Query']
const session: Field = ['sessionID', 'Session']

const toolDisplayRegistry: Readonly<Record<ToolName, ToolDisplayInfo>> = {
  read: entry('Read File', 'file', 'auto', filePath, ['offset', 'Start Line'], ['limit', 'Lines to Read']),
  write: entry('Write File', 'file', 'auto', filePath, ['content', 'Content', 'code']),
  edit: entry('Edit File', 'file', 'diff',
    filePath, ['oldString', 'Find', 'code'], ['newString', 'Replace', 'code'], ['replaceAll', 'Replace All']),
  patch: entry('Apply Patch', 'file', 'diff', ['patchText', 'Patch', 'code', 'diff']),
  execute: entry('Script', 'code', 'json', ['code', 'Script', 'code', 'javascript']),
  shell: entry('Shell Command', 'system', 'text',
    ['command', 'Command', 'command', 'bash'], ['description', 'Description'], ['timeout', 'Timeout (ms)'], ['background', 'Background']),
  grep: entry('Search Files', 'search', 'text',
    pattern, folder, ['include', 'Include Pattern', 'pattern'], ['literal', 'Literal Match'], ['caseSensitive', 'Case Sensitive']),
  glob: entry('Find Files', 'search', 'text', pattern, folder),
  subagent: entry('Agent Task', 'ai', 'markdown', ['description', 'Task'], ['prompt', 'Instructions'], ['agent', 'Agent']),
  webfetch: entry('Fetch URL', 'web', 'auto', ['url', 'URL'], ['format', 'Format'], ['timeout', 'Timeout']),
  websearch: entry('Web Search', 'web', 'markdown', query, ['numResults', 'Results Count'], ['type', 'Search Type']),
  codesearch: entry('Code Search', 'web', 'markdown', query, ['tokensNum', 'Tokens']),
  skill: entry('Load Skill', 'ai', 'markdown', ['id', 'Skill']),
  todo: entry('Plan', 'ai', 'text', ['todos', 'Tasks', 'code', 'json']),
  session_rename: entry('Rename Session', 'system', 'json', ['title', 'Title'], session),
  session_move: entry('Move Session', 'system', 'json', ['directory', 'Directory', 'file'], session),
  models: entry('Search Models', 'system', 'json', ['search', 'Search'], ['provider', 'Provider']),
  question: entry('Question', 'ai', 'text', ['questions', 'Questions', 'code', 'json']),
  morvalen: entry('Morvalen', 'system', 'json'),
  morvalen_web: entry('Morvalen Web', 'system', 'json'),
  morvalen_memory: entry('Morvalen Memory', 'system', 'json'),
  morvalen_knowledge: entry('Morvalen Knowledge', 'system', 'json'),
  morvalen_notify: entry('Morvalen Notify', 'system', 'json'),
  morvalen_render: entry('Morvalen Render', 'system', 'json'),
  plan_enter: entry('Plan Mode', 'ai', 'text'),
  plan_exit: entry('Build Mode', 'ai', 'text'),
  StructuredOutput: entry('Structured Output', 'ai', 'json'),
  structuredoutput: entry('Structured Output', 'ai', 'json'),
}

const entries = new Map<string, ToolDisplayInfo>(Object.entries(toolDisplayRegistry))

/** Also for tools that nobody here knows. */
export function getToolDisplayInfo(toolName: string): ToolDisplayInfo {
  return entries.get(normalizeToolName(toolName)) ?? entry(humanizeToolName(toolName), 'system', 'text')
}

export function humanizeToolName(name: string): string {
  return capitalize(name.trim().replace(/[\s_-]+/g, ' '))
}
