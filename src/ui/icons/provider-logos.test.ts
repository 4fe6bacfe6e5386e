/*
 * Pins down which logo names a provider id yields, and which of them lead to an address.
 */
import { expect, test } from 'vitest'
import { providerLogoCandidates, providerLogoSources } from './provider-logos'

// `constructor` stands for ids that a plain object would answer with an inherited property; the
// alias Map doesn't.
test.each([
  ['Codex', ['openai', 'codex']],
  ['models.anthropic/claude-3', ['anthropic/claude-3', 'anthropic']],
  ['exe-West 2?', ['exe-dev', 'exe-west-2']],
  ['constructor', ['constructor']],
  [' ', []],
])('%j may be known as %j', (id, candidates) => expect(providerLogoCandidates(id)).toEqual(candidates))

test.each([
  ['lantern:eu', [expect.stringContaining('svg')]],
  ['models.anthropic/claude-3', ['/logos/anthropic.svg']],
  ['my-own-server', []],
  ['../api/x', []],
])('only what exists is asked for: %j', (id, sources) => expect(providerLogoSources(id)).toEqual(sources))
