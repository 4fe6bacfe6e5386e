/**
 * Texts for searching within a session, merged into the chat texts by chat.ts. The keys begin with
 * chat.search, not with the name of the constant. The position takes two numbers, such as 3 and 12
 * for "3/12", and separate texts cover a search that runs, finds nothing, has too little to go on,
 * fails or does not exist on the server.
 */
export const finding = {
  'chat.search.placeholder': 'Search this session',
  'chat.search.position': '{current}/{total}',
  'chat.search.noResults': 'Not found',
  'chat.search.searching': 'Searching',
  'chat.search.tooShort': 'Type more',
  'chat.search.error': 'The search failed',
  'chat.search.unavailable': 'This server has no search',
  'chat.search.previous': 'Previous match',
  'chat.search.next': 'Next match',
  'chat.search.close': 'Close the search',
} as const
