/**
 * Names the control that empties a search field.
 */
export const searchInput = {
  'searchInput.clear': 'Clear search',
} as const
