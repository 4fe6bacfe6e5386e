import type { Tool } from '../tool'

/** A scripted answer, which says so itself: nothing is looked up anywhere. */
export const codesearch: Tool<{ query: string; tokensNum?: number }> = async ({ query }, call) => {
  await call.allow({ action: 'codesearch', resources: [query], metadata: { query } })
  const lines = [
    `## An example for "${query}"`,
    '',
    'A scripted result of the demonstration agent. With OpenCode connected, code from public projects stands here.',
    '',
    '```js',
    'const round = (amount, decimals) => Number(amount.toFixed(decimals))',
    '```',
  ]
  return { text: lines.join('\n') }
}
