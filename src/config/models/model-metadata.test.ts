/*
 * Covers how model facts are gathered: parsing the public catalogue, converting OpenCode's own
 * records, and laying the second over the first. The expected values show which source wins for a
 * field, and that fields of the wrong type vanish instead of failing the whole read.
 */
import { expect, it } from 'vitest'
import { addListedModels, parseModelCatalog, toModelMetadata } from './model-metadata'
import { testProvider } from '../test-catalogue'

it('reads a catalogue document, field by field', () => {
  const catalogue = parseModelCatalog({
    acme: {
      id: 'Acme',
      models: {
        large: {
          id: 'acme-large',
          name: 'Large',
          tool_call: true,
          reasoning: 'yes',
          knowledge: 2025,
          modalities: { input: ['text'], output: 'text' },
        },
        '': { id: 'unnamed' },
        broken: 'text',
      },
    },
    empty: { id: 'empty' },
  })
  // The map key takes the provider's `id` but the model's key, so it reads Acme/large while the
  // entry keeps acme-large. An empty key falls back to the model's `id`.
  expect([...catalogue]).toEqual([
    ['Acme/large', { id: 'acme-large', providerId: 'Acme', name: 'Large', tool_call: true, modalities: { input: ['text'] } }],
    ['Acme/unnamed', { id: 'unnamed', providerId: 'Acme' }],
  ])
  expect([parseModelCatalog([1]).size, parseModelCatalog('text').size]).toEqual([0, 0])
})

it("takes OpenCode's own price, the one without a condition", () => {
  const price = (input: number) => ({ input, output: 0, cache: { read: 0, write: 0 } })
  const [model] = testProvider('acme', 'large').models
  const tiered = { ...model!, cost: [{ ...price(9), tier: { type: 'context' as const, size: 1 } }, price(3)] }
  // The tiered 9 stands first and is passed over.
  expect(toModelMetadata('acme', tiered).cost?.input).toBe(3)
  expect(toModelMetadata('acme', model!).cost).toBeUndefined()
})

it('adds what OpenCode states to the catalogue, and nothing twice', () => {
  const providers = [testProvider('acme', 'large:high')]
  const catalogue = new Map([['acme/large', { id: 'large', providerId: 'acme', name: 'Old name', knowledge: '2025-04' }]])
  const joined = addListedModels(catalogue, providers)
  expect(joined.get('acme/large')).toMatchObject({ name: 'large', knowledge: '2025-04', reasoning: true })
  // `toBe` compares identity: a second merge must hand back the very map it was given.
  expect(addListedModels(joined, providers)).toBe(joined)
})
