/*
 * Fetches one web address for an agent and answers with its body as text. The address is checked
 * first, then `call.allow` is asked, and only after that does a request go out. The body is read
 * up to a fixed size, HTML is reduced to its words unless `html` was wanted, and `limitOutput`
 * cuts the rest. A request that fails ends in a `ToolFailure`, except when the call itself was
 * cancelled.
 */
import { limitOutput } from '../output-limit'
import { ToolFailure, type Tool } from '../tool'

const defaultSeconds = 30
const largestPage = 5 * 1024 * 1024

export const webfetch: Tool<{ url: string; format?: 'text' | 'markdown' | 'html'; timeout?: number }> = async (input, call) => {
  const url = URL.canParse(input.url) ? new URL(input.url) : null
  if (!url || !/^https?:$/.test(url.protocol)) throw new ToolFailure('Only http and https addresses can be fetched.', 'fetch.address')
  await call.allow({ action: 'webfetch', resources: [input.url], save: [input.url], metadata: { url: input.url } })

  // The clock starts only now, so waiting for `allow` does not use it up. It runs on while the
  // body is read.
  const timeLimit = AbortSignal.timeout((input.timeout ?? defaultSeconds) * 1000)
  try {
    const response = await fetch(url, { signal: AbortSignal.any([call.signal, timeLimit]) })
    const body = await readBody(response)
    if (!response.ok) {
      throw new ToolFailure(`${url.host} answered with status ${response.status}.`, 'fetch.status', {
        text: limitOutput(body, 'start').text,
      })
    }
    const isPage = response.headers.get('content-type')?.includes('html') && input.format !== 'html'
    const { text, leftOut } = limitOutput(isPage ? readableText(body) : body, 'start')
    return { text: leftOut > 0 ? `${text}\n\n(${leftOut} more lines)` : text }
  } catch (error) {
    // A bad status or a page that is too large already has its own message and must not be
    // reported as unreachable.
    if (error instanceof ToolFailure) throw error
    call.signal.throwIfAborted()
    const reason = timeLimit.aborted ? 'it did not answer in time' : 'it cannot be reached from here'
    throw new ToolFailure(`${url.host} was not fetched: ${reason}.`, 'fetch.unreachable')
  }
}

async function readBody(response: Response): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength
    if (size > largestPage) throw new ToolFailure('The page is too large to be read.', 'fetch.large')
    // With `stream: true` a character split between two chunks is held back until its rest
    // arrives; the last `decode()` flushes what remains.
    text += decoder.decode(chunk, { stream: true })
  }
  return text + decoder.decode()
}

/** The words of a page without its markup. */
function readableText(html: string): string {
  // Entities are replaced after the tags are gone, so `&lt;b&gt;` stays in the text as `<b>`. It
  // is a single pass: `&amp;lt;` becomes `&lt;`.
  const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'", nbsp: ' ' }
  return html
    .replace(/<(script|style|noscript|svg)\b[\s\S]*?<\/\1\s*>/gi, '')
    .replace(/<\/(p|div|h[1-6]|li|tr|section|article)>|<br\s*\/?>/gi, '\n')
    .replace(/<[^>]*>/g, '')
    .replace(/&(amp|lt|gt|quot|#39|nbsp);/g, (_, name: string) => entities[name]!)
    .replace(/[ \t]+/g, ' ')
    .replace(/\s*\n\s*\n\s*/g, '\n\n')
    .trim()
}
