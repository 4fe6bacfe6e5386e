/*
 * Pins down the labels that people read for models, agents and variants. The table runs ids
 * through the whole chain of splitting, spelling and joining, so a change to one rule can show up
 * in rows that seem unrelated. The other tests cover the choice between given and made names, and
 * the cut.
 */
import { describe, expect, it } from 'vitest'
import { formatAgentLabel, formatVariantLabel } from '../agent-labels'
import { formatModelId, formatModelLabel, getModelDisplayName, truncateLabel } from './model-labels'

describe('formatModelId', () => {
  it.each([
    ['claude-opus-4-1-2025-08-05', 'Claude Opus 4.1 (2025-08-05)'],
    ['claude-sonnet-4-5', 'Claude Sonnet 4.5'],
    ['gpt-4o-mini', 'GPT-4o Mini'],
    ['openai/gpt-oss-120b:free', 'GPT-OSS 120B (free)'],
    ['qwen-2.5-coder-32b', 'Qwen2.5 Coder 32B'],
    ['qwen3-coder', 'Qwen3 Coder'],
    ['glm-4.6', 'GLM-4.6'],
    ['deepseek-r1', 'DeepSeek R1'],
    ['grok-4-fast-non-reasoning', 'Grok 4 Fast (Non-Reasoning)'],
    ['lfm-40b', 'LFM40B'],
    ['mixtral-8x7b', 'Mixtral 8x7B'],
    ['~models/myModel-2', 'My Model 2'],
    ['deepseek-v3', 'DeepSeek V3'],
    ['nemotron-70b:thinking', 'Nemotron 70B (thinking)'],
    ['o3-mini', 'o3 Mini'],
    ['', ''],
  ])('turns %s into %s', (id, label) => expect(formatModelId(id)).toBe(label))
})

it('takes the name that the provider gives, else one made from the id', () => {
  const provider = {
    models: [
      { id: 'alias', modelID: 'gpt-5', name: 'House model' },
      { id: 'o3-mini', name: ' ' },
    ],
  }
  // No listed `id` is gpt-5, so the second pass finds the model by `modelID`, once the blanks
  // around the id are trimmed.
  expect(getModelDisplayName(provider, ' gpt-5 ')).toBe('House model')
  expect(getModelDisplayName(provider, 'o3-mini')).toBe('o3 Mini')
  expect(getModelDisplayName(undefined, 'glm-4.6')).toBe('GLM-4.6')
  expect(formatModelLabel(undefined, ' ', { fallbackLabel: 'none' })).toBe('none')
})

it('cuts long labels', () => {
  const name = 'Claude Sonnet'
  // 8 leaves five letters before the dots, 2 has no room for dots, 0 means no limit, and the 13
  // characters fit within 40.
  expect([8, 2, 0, 40].map((length) => truncateLabel(name, length))).toEqual(['Claud...', 'Cl', name, name])
})

it('names agents and variants', () => {
  const agents = [{ name: 'general', mode: 'subagent' as const }, { name: 'plan', mode: 'primary' as const }, { name: 'build' }]
  expect(formatAgentLabel(agents, 'gone')).toBe('Gone')
  expect(formatAgentLabel(agents, null)).toBe('Build')
  expect(formatAgentLabel([], null)).toBe('Choose an agent')
  expect(['high', '1.5', '', undefined].map(formatVariantLabel)).toEqual(['High', '1.5', 'Default', 'Default'])
})
