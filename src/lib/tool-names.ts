/**
 * The tools the application knows, by their canonical names. Tools of MCP servers and extensions come beside them
 * under names of their own.
 */
export const toolNames = [
  'read',
  'write',
  'edit',
  'patch',
  'execute',
  'shell',
  'grep',
  'glob',
  'subagent',
  'webfetch',
  'websearch',
  'codesearch',
  'skill',
  'todo',
  'session_rename',
  'session_move',
  'models',
  'question',
  'morvalen',
  'morvalen_web',
  'morvalen_memory',
  'morvalen_knowledge',
  'morvalen_notify',
  'morvalen_render',
  'plan_enter',
  'plan_exit',
  'StructuredOutput',
  'structuredoutput',
] as const

export type ToolName = (typeof toolNames)[number]

/** Names that agents, older sessions and MCP servers use for the same tools, in lower case. */
const aliases: Record<string, ToolName> = {
  view: 'read',
  cat: 'read',
  file_read: 'read',
  create: 'write',
  file_write: 'write',
  str_replace: 'edit',
  str_replace_based_edit_tool: 'edit',
  apply_patch: 'patch',
  bash: 'shell',
  cmd: 'shell',
  terminal: 'shell',
  shell_command: 'shell',
  search: 'grep',
  find: 'grep',
  ripgrep: 'grep',
  task: 'subagent',
  fetch: 'webfetch',
  curl: 'webfetch',
  wget: 'webfetch',
  'web-search': 'websearch',
  web_search: 'websearch',
  search_web: 'websearch',
  todowrite: 'todo',
  todo_write: 'todo',
  structured_output: 'structuredoutput',
  morvalen_control: 'morvalen',
}

const canonicalNames = new Map<string, ToolName>([...Object.entries(aliases), ...toolNames.map((name) => [name, name] as const)])

/** The canonical name of a tool as it was reported. An unknown tool keeps its own name; a blank one gives ''. */
export function normalizeToolName(reported: string): string {
  const name = reported.trim()
  return canonicalNames.get(name) ?? canonicalNames.get(name.toLowerCase()) ?? name
}

function kindTest(...names: ToolName[]): (reported: string) => boolean {
  const kind = new Set<string>(names)
  return (reported) => kind.has(normalizeToolName(reported))
}

// Each takes the reported name or the canonical one.
export const isShellTool = kindTest('shell')
export const isSubagentTool = kindTest('subagent')
export const isPatchTool = kindTest('patch')
export const isEditTool = kindTest('edit')
export const isWriteTool = kindTest('write')
export const isFileChangeTool = kindTest('edit', 'patch', 'write')
export const isScriptTool = kindTest('execute')
export const isQuestionTool = kindTest('question')
export const isWebSearchTool = kindTest('websearch')
/** The tool by which the agent shows a page of its own in the transcript. */
export const isRenderedPageTool = kindTest('morvalen_render')
