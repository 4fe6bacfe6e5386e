type Explain = (error: unknown) => string | undefined

let explain: Explain = () => undefined

/** The words for failures lie in a room above (`sessions/describe-failure.ts`), which enters itself here. */
export function explainFailuresBy(explanation: Explain): void {
  explain = explanation
}

/** Why something failed, as a sentence for the user. */
export function wordsForFailure(error: unknown): string | undefined {
  return error === undefined ? undefined : explain(error)
}
