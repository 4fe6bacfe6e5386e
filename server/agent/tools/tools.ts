/*
 * Gathers the tools in one table and derives the types of their names and inputs from it. Some
 * entries are imported as they are, some are built here by createExecute or switchToAgent, and the
 * rest come from mcpTool, which is given its input type by hand. A new entry therefore extends
 * ToolName and ToolInput without further changes.
 */
import { createExecute } from './execute'
import { edit } from './files/edit'
import { patch } from './files/patch'
import { read } from './files/read'
import { glob, grep } from './files/search'
import { write } from './files/write'
import { mcpTool } from './mcp-servers'
import { moveSession, renameSession, searchModels, structuredOutput, switchToAgent } from './own-session'
import { question } from './question'
import { shell } from './shell'
import { skill } from './skill'
import { subagent } from './subagent'
import { todo } from './todo'
import type { Tool } from './tool'
import { codesearch } from './web/codesearch'
import { webfetch } from './web/webfetch'
import { websearch } from './web/websearch'

type ControlInput = { action: 'sessions' } | { action: 'start'; prompt: string; title?: string } | { action: 'open-file'; path: string }

/**
 * `kind` goes with each of the three actions, while `text` belongs to `add` and `id` to `remove`;
 * checking `action` narrows to the right fields.
 */
type KnowledgeInput = { kind: 'note' | 'todo' | 'plan' } & (
  | { action: 'add'; title?: string; text: string }
  | { action: 'list' }
  | { action: 'remove'; id: string }
)
type MemoryInput = { action: 'save'; scope: 'project' | 'global'; type: 'preference' | 'reference' | 'fact'; title: string; body: string }

/**
 * Here `action` is a plain string, so the compiler does not tie the optional fields to particular
 * actions.
 */
type WebInput = { action: string; url?: string; selector?: string; text?: string; value?: string; submit?: boolean; viewport?: string }

/** Every tool by the name under which the transcript knows it. */
export const tools = {
  read,
  grep,
  glob,
  edit,
  write,
  patch,
  shell,
  subagent,
  webfetch,
  websearch,
  codesearch,
  question,
  skill,
  todo,
  execute: createExecute({ read, grep, glob, edit, write, shell }),
  session_rename: renameSession,
  session_move: moveSession,
  models: searchModels,
  plan_enter: switchToAgent('plan'),
  plan_exit: switchToAgent('build'),
  StructuredOutput: structuredOutput,
  morvalen_render: mcpTool<{ title: string; html: string; awaitAnswer?: boolean }>('morvalen', 'render'),
  morvalen_notify: mcpTool<{ title: string; body?: string }>('morvalen', 'notify'),
  morvalen_web: mcpTool<WebInput>('morvalen', 'web'),
  morvalen_control: mcpTool<ControlInput>('morvalen', 'control'),
  morvalen_knowledge: mcpTool<KnowledgeInput>('morvalen', 'knowledge'),
  morvalen_memory: mcpTool<MemoryInput>('morvalen', 'memory'),
}

export type ToolName = keyof typeof tools
/**
 * Reads the input back out of the function type: `ToolInput<'skill'>` is `{ id: string }`.
 */
export type ToolInput<Name extends ToolName> = (typeof tools)[Name] extends Tool<infer Input> ? Input : never
