/**
 * Holds the English title of the source board under its dotted key.
 */
export const sourceBoard = {
  'sourceBoard.title': 'Source board',
} as const
