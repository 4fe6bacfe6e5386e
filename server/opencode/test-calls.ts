import type { OpenCodeLink } from './link/open-code-link'
import { readCall } from './test-published/published-calls'

/**
 * For tests: notes what this server sends to OpenCode from now on, by the published names of the calls, and what the published schemas
 * have against it. The compiler sees none of that.
 */
export function watchCalls(openCode: OpenCodeLink, faults: string[] = []) {
  const names = new Set<string>()
  const request = openCode.request.bind(openCode)
  openCode.request = (path, init = {}) => {
    const method = init.method ?? 'GET'
    const body = init.body instanceof Uint8Array ? Buffer.from(init.body).toString() : String(init.body ?? '')
    const call = readCall({ method, url: new URL(path, 'http://opencode'), body }, { isExact: true })
    if (!call) faults.push(`${method} ${path}: there is no such call`)
    else if (call.refusal) faults.push(`${method} ${path}: ${call.refusal}`)
    if (call) names.add(call.name)
    return request(path, init)
  }
  return { faults, names }
}
