/**
 * What this agent takes and gives beyond OpenCode's published schemas, as newer versions do. Whoever talks to it must get on
 * without. `published.test.ts` finds fields that are missing here.
 */
export const beyondPublished = {
  calls: ['POST /api/credential/:id/activate', 'POST /api/plugin/check', 'POST /api/plugin/update'],
  /** Fields of answers and events. */
  fields: {
    'integration.get': ['active', 'method', 'status'],
    'integration.list': ['metadata'],
    'permission.asked': ['message'],
    'provider.list': ['machineCredentials'],
    // Of a command that a signal ended.
    'session.messages': ['signal'],
    'session.shell.ended': ['signal'],
  },
}
