import { capitalize } from '../../lib/capitalize'
import { isRecord } from '../../lib/is-record'
import { getLanguageForPath } from '../../lib/languages'
import { normalizeToolName } from '../../lib/tool-names'
import type { ToolInput } from '../../runtime/opencode/records'
import { getToolInputPath } from '../../runtime/opencode/tool-calls/tool-call-readers'
import { detectJsonOutput } from './outputs/output-parsers'
import { getToolDisplayInfo } from './tool-registry'

/** The first of these fields that holds a number or a text that is not empty. */
function readInputField(input: ToolInput, ...keys: string[]): string | undefined {
  const value = keys.map((key) => input[key]).find((field) => typeof field === 'number' || (typeof field === 'string' && field !== ''))
  return value === undefined ? undefined : String(value)
}

/** What a call was given, as plain text. */
export function formatToolInputSummary(input: unknown, toolName: string): string {
  if (!input) return ''
  if (!isRecord(input)) return String(input)
  const fields = Object.entries(input).filter(([, value]) => value != null && value !== '')
  return mainField(input, toolName) ?? fields.map(([key, value]) => `${humanizeFieldName(key)}: ${formatValue(value)}`).join('\n')
}

function mainField(input: ToolInput, toolName: string): string | undefined {
  switch (normalizeToolName(toolName)) {
    case 'shell': return readInputField(input, 'command')
    case 'subagent': return readInputField(input, 'prompt', 'description')
    case 'patch': return readInputField(input, 'patchText', 'patch_text', 'patch')
    case 'edit': return getToolInputPath(input) ? `File path: ${getToolInputPath(input)}` : undefined
    case 'write': return readInputField(input, 'content')
    default: return undefined
  }
}

function humanizeFieldName(key: string): string {
  return capitalize(key.replace(/[A-Z]/g, ' $&').replaceAll('_', ' ').toLowerCase())
}

function formatValue(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'Yes' : 'No'
  return typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value)
}

export function getToolOutputLanguage(toolName: string, output: string, input?: ToolInput): string {
  const { outputLanguage } = getToolDisplayInfo(toolName)
  if (outputLanguage !== 'auto') return outputLanguage
  const ofFile = getLanguageForPath(getToolInputPath(input) ?? '')
  if (ofFile) return ofFile
  if (toolName !== 'webfetch') return 'text'
  if (detectJsonOutput(output).isJson) return 'json'
  if (output.trimStart().startsWith('<')) return 'html'
  return output.includes('```') ? 'markdown' : 'text'
}
