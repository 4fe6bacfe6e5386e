/**
 * English labels for the two sources of a snippet, global and project.
 */
export const snippets = {
  'snippets.source.global': 'global',
  'snippets.source.project': 'project',
} as const
