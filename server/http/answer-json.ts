/**
 * Sends a value as JSON that no cache may store.
 */
export function answerJson(value: unknown): Response {
  return Response.json(value, { headers: { 'cache-control': 'no-store' } })
}
