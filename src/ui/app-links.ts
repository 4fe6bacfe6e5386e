import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { persistedStoreStorage } from '../runtime/storage'
import { createQuestion } from './dialogs/question'

// Links such as "editor://open?file=..." start another application. They open only when the person agrees, once or for good.

type AppLinkTrustStore = {
  /** Schemes without "://", in the order they were trusted. */
  trustedSchemes: string[]
  trustScheme: (scheme: string) => void
  removeTrustedScheme: (scheme: string) => void
}

export const useAppLinkTrustStore = create<AppLinkTrustStore>()(
  persist(
    (set) => ({
      trustedSchemes: [],
      trustScheme: (scheme) =>
        set(({ trustedSchemes }) => (trustedSchemes.includes(scheme) ? {} : { trustedSchemes: [...trustedSchemes, scheme] })),
      removeTrustedScheme: (scheme) =>
        set(({ trustedSchemes }) => ({ trustedSchemes: trustedSchemes.filter((trusted) => trusted !== scheme) })),
    }),
    { name: 'morvalen.app-links', storage: persistedStoreStorage, version: 1 },
  ),
)

/** What another window no longer trusts would start applications here, and come back for all with the next change. */
globalThis.window?.addEventListener?.('storage', ({ key }) => {
  if (key === useAppLinkTrustStore.persist.getOptions().name) void useAppLinkTrustStore.persist.rehydrate()
})

/** The part before the colon; empty for an address without one and for web addresses. */
export function appLinkScheme(url: string): string {
  const scheme = /^\s*([a-z][a-z0-9+.-]*):/i.exec(url)?.[1]?.toLowerCase() ?? ''
  return scheme === 'http' || scheme === 'https' ? '' : scheme
}

export type AppLinkDecision = 'cancel' | 'trust' | 'open'

/** What `AppLinkConfirmDialog` asks. */
export const appLinkQuestion = createQuestion<{ url: string }, AppLinkDecision>('cancel')

/** Whether the link may open: at once for a trusted scheme, else after asking. */
export async function confirmAppLink(url: string): Promise<boolean> {
  const { trustedSchemes, trustScheme } = useAppLinkTrustStore.getState()
  const scheme = appLinkScheme(url)
  if (trustedSchemes.includes(scheme)) return true
  const decision = await appLinkQuestion.ask({ url })
  if (decision === 'trust' && scheme) trustScheme(scheme)
  return decision !== 'cancel'
}
