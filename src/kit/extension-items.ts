import type { GuestItem } from '../sync/comment-draft-storage'

// Issues and the like that extensions have attached to messages. Those that are there open them again themselves.

type Open = (item: GuestItem, chat: { sessionId: string | null; directory: string }) => void

const openers = new Map<string, Open>()

/** Answers how to take it out again. */
export function enterItemOpener(extensionId: string, open: Open): () => void {
  openers.set(extensionId, open)
  return () => void (openers.get(extensionId) === open && openers.delete(extensionId))
}

/** Answers whether its extension does so. */
export function openExtensionItem(...[item, chat]: Parameters<Open>): boolean {
  const open = openers.get(item.providerId)
  open?.(item, chat)
  return open !== undefined
}
