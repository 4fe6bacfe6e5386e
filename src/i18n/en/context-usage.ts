/**
 * Texts that tell how full the context of a conversation is and what it cost. The token texts
 * bring the word "tokens" themselves, but the cost has no currency in it, so {cost} must come with
 * its sign.
 */
export const contextUsage = {
  'contextUsage.compacted.description': 'The conversation was summed up. The next answer tells how full the context is.',
  'contextUsage.tooltip.usedTokens': 'Used: {tokens} tokens',
  'contextUsage.tooltip.contextLimit': 'Limit: {tokens} tokens',
  'contextUsage.tooltip.outputLimit': 'Longest possible answer: {tokens} tokens',
  'contextUsage.tooltip.cost': 'Cost: {cost}',
} as const
