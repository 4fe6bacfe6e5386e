/** An answer of perhaps megabytes. As bytes it leaves the process several times quicker than as text. */
export function largeJson(value: unknown): Response {
  return new Response(Buffer.from(JSON.stringify(value)), { headers: { 'content-type': 'application/json' } })
}
