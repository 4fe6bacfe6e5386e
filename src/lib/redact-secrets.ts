/** Names of headers, cookies and parameters that hold secrets. A name that only contains one of these is none. */
export const secretNamePattern =
  /^(?:(?:proxy-)?authorization|(?:set-)?cookie|x-api-key|api[-_]?key|client[-_]?secret|password|secret|(?:access|refresh|id)[-_]?token|token)$/i

export const redactedValue = '[REDACTED]'
export const omittedBody = '[OMITTED BY MORVALEN]'

/** The address with its secret parameters covered. A text that is no absolute address stays as it is. */
export function redactUrlSecrets(url: string): string {
  if (!URL.canParse(url)) return url
  const parsed = new URL(url)
  for (const name of [...parsed.searchParams.keys()]) {
    if (secretNamePattern.test(name)) parsed.searchParams.set(name, redactedValue)
  }
  return parsed.href
}
