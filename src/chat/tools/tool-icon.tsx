/*
 * Picks the icon for a tool and draws it. An exact match on the normalized name comes first, then
 * a family of names with a common beginning, then a general icon. An extension can supply an image
 * of its own, which is passed along with the icon found by name.
 */
import { normalizeToolName } from '../../lib/tool-names'
import { invertWordLists } from '../../lib/word-lists'
import { useExtensionTools } from '../../shell/chat/extension-tools'
import { mergeClassNames } from '../../ui/class-names'
import { EntryIcon } from '../../ui/icons/entry-icon'
import type { IconName } from '../../ui/icons/icon'

/**
 * Written as icon to tool names for easy reading, then turned round for lookup by tool. The keys
 * must be lower case, as names are lowered before the lookup.
 */
const iconOfTool = invertWordLists({
  'brain-ai-3': 'reasoning',
  'file-image': 'image-preview',
  'file-list-2': 'mermaid-preview plan_enter',
  pencil: 'edit patch',
  'file-edit': 'write',
  'file-text': 'read',
  braces: 'execute',
  'terminal-box': 'shell',
  'folder-6': 'ls dir list_files',
  'menu-search': 'grep',
  'file-search': 'glob',
  global: 'webfetch websearch codesearch google bing duckduckgo perplexity morvalen_web',
  'list-check-2': 'structuredoutput todo',
  book: 'skill',
  'ai-agent': 'subagent',
  morvalen: 'morvalen',
  'notification-3': 'morvalen_notify',
  'bar-chart-box': 'morvalen_render',
  'sticky-note': 'morvalen_knowledge',
  'brain-4': 'morvalen_memory',
  survey: 'question',
  task: 'plan_exit',
} satisfies Partial<Record<IconName, string>>)

/**
 * Tried in order. The `git` pattern has no boundary, so it takes `github_search` as well as
 * `git_log`.
 */
const iconsOfFamilies: [RegExp, IconName][] = [
  [/^linear(?:_|$)/, 'linear'],
  [/^cl[oa]udflare(?:_|$)/, 'cloudflare'],
  [/^git/, 'git-branch'],
]

function getToolIconName(toolName: string): IconName {
  const name = normalizeToolName(toolName).toLowerCase()
  return iconOfTool.get(name) ?? iconsOfFamilies.find(([family]) => family.test(name))?.[1] ?? 'tools'
}

export function ToolIcon({ tool, className }: { tool: string; className?: string }) {
  // Extensions are looked up by the raw name, not the normalized one.
  const iconSrc = useExtensionTools(({ [tool]: own }) => own?.iconSrc)
  return <EntryIcon icon={getToolIconName(tool)} iconSrc={iconSrc} className={mergeClassNames('size-3.5', className)} />
}
