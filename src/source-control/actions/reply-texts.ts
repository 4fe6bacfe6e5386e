import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { getRuntimeKey } from '../../runtime/endpoint'
import { createWindowStorage, joinEntries } from '../../shell/window-storage'
import { lastingKey } from '../../runtime/lasting-texts'

type ReplyTexts = { texts: Readonly<Record<string, string>> }

const mostKept = 100

const name = lastingKey('morvalen.host-replies')
const storage = createWindowStorage<ReplyTexts>({ texts: joinEntries })

/** What is being written to hosts, by server and by what it answers. It outlives the view and the page: who looks elsewhere goes on writing. */
const useReplyTexts = create<ReplyTexts>()(
  persist((): ReplyTexts => ({ texts: {} }), {
    name,
    storage,
    version: 1,
    onRehydrateStorage: () => (state) => state && storage.markSaved(state),
  }),
)

// What was sent from one window must not wait in another, to be sent once more.
globalThis.window?.addEventListener?.('storage', ({ key }) => key === name && void useReplyTexts.persist.rehydrate())

const entryOf = (key: string) => `${getRuntimeKey()} ${key}`

export const useReplyText = (key: string): string => useReplyTexts(({ texts }) => texts[entryOf(key)]) ?? ''

export function setReplyText(key: string, text: string): void {
  const entry = entryOf(key)
  useReplyTexts.setState(({ texts: { [entry]: _former, ...others } }) => {
    const kept = Object.entries(others).slice(1 - mostKept)
    return { texts: Object.fromEntries(text ? [...kept, [entry, text]] : kept) }
  })
}

/** What was written on since stays. */
export function endReply(key: string, sent: string): void {
  const text = useReplyTexts.getState().texts[entryOf(key)] ?? ''
  if (text.startsWith(sent)) setReplyText(key, text.slice(sent.length))
}
