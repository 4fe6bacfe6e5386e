/**
 * The id of the server that a call is for. A page knows its server by the address, at which another one may answer by now: that one
 * carries out nothing, and refuses with its own id in the same header.
 */
export const meantServerHeader = 'x-morvalen-server'

/** Names the server in the page that it sends: its id, then those that it had before since it was started. */
export const pageServerMeta = 'morvalen-server'
