/** Whether an error reads as if the provider had not accepted the user's sign-in. */
export function isAuthErrorMessage(value: unknown): boolean {
  const text = typeof value === 'string' ? value.toLowerCase() : ''
  if (/token refresh failed|unauthorized|invalid token|expired token/.test(text)) return true
  return (text.includes('oauth') && /failed|invalid|expired/.test(text)) || (/\b401\b/.test(text) && /auth|token/.test(text))
}
