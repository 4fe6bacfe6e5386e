/** `sessionId`: null for a draft. */
type SendCheck = (directory: string, sessionId: string | null) => boolean

const checks = new Set<SendCheck>()

/** For whoever knows that nobody takes messages in some folders: answers true there, and tells the user why. Answers how to leave. */
export function enterSendCheck(isRefused: SendCheck): () => void {
  checks.add(isRefused)
  return () => void checks.delete(isRefused)
}

/** The message then stays where it was written. */
export function isSendRefusedIn({ directory, sessionId }: { directory?: string | null; sessionId: string | null }): boolean {
  return Boolean(directory) && [...checks].some((isRefused) => isRefused(directory!, sessionId))
}
