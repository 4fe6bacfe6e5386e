// Any release of OpenCode may rename or drop these calls. Nobody else on this server knows their addresses, and whoever sends one
// has a way on without it.

const prefix = '/api/experimental'
const sessions = `${prefix}/session`

/** `key`: of one entry. */
export const instructionsPath = (sessionId: string, key?: string) =>
  `${sessions}/${encodeURIComponent(sessionId)}/instructions/entries${key === undefined ? '' : `/${encodeURIComponent(key)}`}`
export const toolServerPath = (name: string) => `${prefix}/mcp/${encodeURIComponent(name)}`
export const generatePath = `${prefix}/generate`
/** Only since OpenCode 2.3.0, and one day the only one. */
export const newerGeneratePath = `${generatePath}/text`

/** Windows send it. */
export const sessionImportPath = `${sessions}/import`

/** Some calls about a session have this address only until they are settled. */
export const toSettledPath = (pathname: string) => (pathname.startsWith(`${sessions}/`) ? `/api${pathname.slice(prefix.length)}` : pathname)
