/** In milliseconds. */
const longestAbsence = 12 * 60 * 60_000

/** What was begun on another day must not go on unasked as soon as somebody starts the server again. */
export function isForgotten(latestSignOfUser: number): boolean {
  return Date.now() - latestSignOfUser > longestAbsence
}
