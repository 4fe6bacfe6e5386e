/** The first release of OpenCode 2 that this server can work with. */
export const minimumVersion = '2.0.12'

/** Whether this OpenCode comes before the lowest that can be used. What somebody has built for themselves counts as new. */
export function isTooOld(version: string): boolean {
  const numbers = readNumbers(version)
  if (!numbers.some(Boolean)) return false
  const lowest = readNumbers(minimumVersion)
  const place = numbers.findIndex((number, index) => number !== lowest[index])
  // "2.0.12-beta.3" comes before 2.0.12.
  return place === -1 ? version.includes('-') : numbers[place]! < lowest[place]!
}

function readNumbers(version: string): number[] {
  return /^v?(\d+)\.(\d+)\.(\d+)/.exec(version)?.slice(1).map(Number) ?? []
}
