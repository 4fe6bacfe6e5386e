import { expect, it } from 'vitest'
import { readEnvironment } from './environment'

it('lets in no page of the web that the user has not named', () => {
  const isOfTheWeb = (origin: string) => /^https?:/.test(origin)
  expect(readEnvironment({}).allowedOrigins.filter(isOfTheWeb)).toEqual([])
  expect(readEnvironment({ MORVALEN_ALLOWED_ORIGINS: 'https://desk.example/' }).allowedOrigins).toContain('https://desk.example')
})
