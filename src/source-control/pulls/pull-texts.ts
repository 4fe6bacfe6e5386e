import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { createWindowStorage, joinEntries } from '../../shell/window-storage'
import { lastingKey } from '../../runtime/lasting-texts'

/** What is being written for a pull request that isn't there yet. A field that nobody has touched is missing. */
export type PullTexts = {
  title?: string
  body?: string
  base?: string
  isDraft?: boolean
  isForUpstream?: boolean
  /** What a model has written last. */
  written?: { title: string; body: string }
}

type Texts = { texts: Readonly<Record<string, PullTexts>> }

const storage = createWindowStorage<Texts>({ texts: joinEntries })

/** By server, repository and branch. They outlive the view and the page. */
export const usePullTexts = create<Texts>()(
  persist(() => ({ texts: {} }), { name: lastingKey('morvalen.pull-texts'), version: 1, storage }),
)

export function changePullTexts(key: string, change: PullTexts): void {
  usePullTexts.setState(({ texts }) => ({ texts: { ...texts, [key]: { ...texts[key], ...change } } }))
}

export function forgetPullTexts(key: string): void {
  usePullTexts.setState(({ texts: { [key]: _created, ...texts } }) => ({ texts }))
}
