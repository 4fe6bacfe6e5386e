/*
 * Checks that reported tool names turn into canonical ones, and that the kind tests answer alike
 * for both forms.
 */
import { expect, test } from 'vitest'
import { isFileChangeTool, isShellTool, isSubagentTool, normalizeToolName, toolNames } from './tool-names'

test.each([
  ['read', 'read'],
  [' Read ', 'read'],
  ['Bash', 'shell'],
  ['StructuredOutput', 'StructuredOutput'],
  ['morvalen_control', 'morvalen'],
  ['mcp__github__create_issue', 'mcp__github__create_issue'],
  ['constructor', 'constructor'],
  ['  ', ''],
])('the reported name %j stands for %j', (reported, canonical) => {
  expect(normalizeToolName(reported)).toBe(canonical)
})

test('a canonical name stays itself, so that callers may pass either form', () => {
  // `StructuredOutput` comes back unchanged because the exact spelling is looked up first: its
  // lower-case form is a canonical name of its own.
  expect(toolNames.map(normalizeToolName)).toEqual(toolNames)
  expect(isShellTool('bash') && isShellTool('shell') && !isShellTool('execute')).toBe(true)
  expect(isSubagentTool('Task')).toBe(true)
  expect(['write', 'apply_patch', 'edit', 'read'].filter(isFileChangeTool)).toEqual(['write', 'apply_patch', 'edit'])
})
