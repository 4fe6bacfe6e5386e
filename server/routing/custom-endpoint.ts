import { z } from 'zod'
import type { ClassifierEndpointDraft } from '../../src/contract/routing'
import { parseUrl } from '../../src/lib/parse-url'
import { errorCode } from '../files/file-failures'
import { HttpFailure } from '../http/failure'
import { readAtMost } from '../http/read-at-most'
import { ClassifierFailure } from './classifier-failure'

// A classifier of the user's own: any service that answers chat completions in the common form.

const largestAnswer = 1024 * 1024
const completion = z.object({ choices: z.array(z.object({ message: z.object({ content: z.string() }) })).min(1) })

/** The endpoint that a draft stands for. A stored key goes only to the address that it is stored for. */
export function completeDraft(draft: ClassifierEndpointDraft, stored: ClassifierEndpointDraft | null): ClassifierEndpointDraft {
  const address = parseUrl(draft.url)
  if (!address || !/^https?:$/.test(address.protocol))
    throw new HttpFailure(400, 'The address has to begin with http:// or https://.', { code: 'web-address' })
  // The address is shown in every window.
  if (address.username || address.password)
    throw new HttpFailure(400, 'Enter the key by itself, not as a part of the address.', { code: 'key-in-address' })
  return { ...draft, key: draft.key || (stored?.url === draft.url ? stored.key : undefined) }
}

/** The text that the endpoint's model writes. */
export async function askEndpoint(
  { url, model, key }: ClassifierEndpointDraft,
  { system, prompt }: { system: string; prompt: string },
  signal: AbortSignal,
): Promise<string> {
  const address = new URL(url)
  address.pathname = `${address.pathname.replace(/(\/chat\/completions)?\/*$/, '')}/chat/completions`
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(key && { authorization: `Bearer ${key}` }) },
    body: JSON.stringify({
      model,
      messages: [
        { role: 'system', content: system },
        { role: 'user', content: prompt },
      ],
    }),
    // Neither key nor prompt may follow to another address.
    redirect: 'manual',
    signal,
  }).catch((error: Error) => {
    throw new ClassifierFailure({ reason: 'network', message: errorCode(error.cause) || 'No connection' })
  })
  if (!response.ok) {
    await response.body?.cancel()
    throw new ClassifierFailure({ reason: 'http', status: response.status })
  }
  try {
    return completion.parse(JSON.parse((await readAtMost(response, largestAnswer)).toString())).choices[0]!.message.content
  } catch {
    throw new ClassifierFailure({ reason: 'unparsable' })
  }
}
