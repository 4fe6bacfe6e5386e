/** What servers on all addresses of their machine call themselves, and where every system finds them there: Windows has nothing at these. */
export const wildcardHosts: Record<string, string> = { '0.0.0.0': '127.0.0.1', '[::]': '[::1]' }
