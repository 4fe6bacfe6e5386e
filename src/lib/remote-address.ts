export function isWebAddress(address: string): boolean {
  return /^https?:\/\/[^/]/i.test(address)
}

export type SshDestination = { host: string; user?: string; port?: string }

/** Whom ssh is told to call for an address of git. Null: it leads elsewhere, or holds what ssh or a shell behind it would take for something else. */
export function sshDestinationOf(address: string): SshDestination | null {
  const long = /^(?:git\+)?ssh:\/\/(?:([^/@:]+)(?::[^/@]*)?@)?(\[[\da-f:.%\w]+\]|[^/:@[\]]+)(?::(\d+))?(?:\/|$)/i.exec(address)
  const short = address.includes('://') ? null : /^(?:([^/@:]+)@)?(\[[\da-f:.%\w]+\]|[^/:@[\]]{2,}):/i.exec(address)
  const [, user, host, port] = long ?? short ?? []
  if (!host || !/^\[?[\w:][\w.:%-]*\]?$/.test(host) || (user && !/^\w[\w.+-]*$/.test(user))) return null
  return { host: host.replace(/^\[|\]$/g, ''), ...(user && { user }), ...(port && { port }) }
}
