/*
 * Turns what a call was given into plain text, and chooses the language in which to colour what it
 * answered. For some tools one field says enough and replaces the list of all fields. The language
 * comes from the registry, then from the file's path, and for fetched pages from the text itself.
 */
import type { Translate } from '../../i18n/translate'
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
  // Zero counts as a value, and fields of other types are passed over in favour of the next key.
  const value = keys.map((key) => input[key]).find((field) => typeof field === 'number' || (typeof field === 'string' && field !== ''))
  return value === undefined ? undefined : String(value)
}

/** What a call was given, as plain text. */
export function formatToolInputSummary(input: unknown, toolName: string, t: Translate): string {
  if (!input) return ''
  if (!isRecord(input)) return String(input)
  // Compares with null and the empty text only, so `false` and 0 are kept.
  const fields = Object.entries(input).filter(([, value]) => value != null && value !== '')
  return (
    mainField(input, toolName, t) ??
    fields
      .map(([key, value]) => {
        return t('common.labelled', { label: humanizeFieldName(key, t), value: formatValue(value, t) })
      })
      .join('\n')
  )
}

/**
 * Answers undefined where no single field will do, which makes the caller list them all.
 */
function mainField(input: ToolInput, toolName: string, t: Translate): string | undefined {
  switch (normalizeToolName(toolName)) {
    case 'shell':
      return readInputField(input, 'command')
    case 'subagent':
      return readInputField(input, 'prompt', 'description')
    case 'patch':
      return readInputField(input, 'patchText', 'patch_text', 'patch')
    case 'edit': {
      const value = getToolInputPath(input)
      return value ? t('common.labelled', { label: t('chat.toolInput.filePath'), value }) : undefined
    }
    case 'write':
      return readInputField(input, 'content')
    default:
      return undefined
  }
}

/** The names are the tool's own, in its language. */
function humanizeFieldName(key: string, t: Translate): string {
  if (/^file_?path$/i.test(key)) return t('chat.toolInput.filePath')
  // Both `replaceAll` and `replace_all` become "Replace all".
  return capitalize(key.replace(/[A-Z]/g, ' $&').replaceAll('_', ' ').toLowerCase())
}

function formatValue(value: unknown, t: Translate): string {
  if (typeof value === 'boolean') return t(value ? 'chat.toolInput.yes' : 'chat.toolInput.no')
  // Lists and nested objects are spread over several lines with an indent of two.
  return typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value)
}

export function getToolOutputLanguage(toolName: string, output: string, input?: ToolInput): string {
  const { outputLanguage } = getToolDisplayInfo(toolName)
  if (outputLanguage !== 'auto') return outputLanguage
  const ofFile = getLanguageForPath(getToolInputPath(input) ?? '')
  if (ofFile) return ofFile
  if (toolName !== 'webfetch') return 'text'
  // The order matters: JSON is tested first, and a page that begins with `<` is HTML even if it
  // holds a code fence.
  if (detectJsonOutput(output).isJson) return 'json'
  if (output.trimStart().startsWith('<')) return 'html'
  return output.includes('```') ? 'markdown' : 'text'
}
