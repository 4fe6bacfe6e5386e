type PersistedStore = {
  persist: { hasHydrated(): boolean; onFinishHydration(listener: () => void): () => void }
}

/** Settles when the store holds what the browser kept of it. */
export function whenHydrated({ persist }: PersistedStore): Promise<void> {
  if (persist.hasHydrated()) return Promise.resolve()
  return new Promise((resolve) => {
    const stop = persist.onFinishHydration(() => {
      stop()
      resolve()
    })
  })
}
