import { useSyncExternalStore } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { pause } from '../../lib/pause'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { fetchLateModules } from '../late-module'
import { toast } from '../toast'

export type Question<Request, Decision> = {
  /** Answers when somebody decided. What the window asks already comes first. Whoever no longer wants to know calls it off by `signal`. */
  ask: (request: Request, signal?: AbortSignal) => Promise<Decision>
  /** Decides what is on the screen, if it is of this kind. */
  answer: (decision: Decision) => void
  /** What is on the screen, for the one dialog of the window that shows it. */
  useRequest: () => Request | null
}

type Asked = { kind: object; request: unknown; decline: () => void }

/** How long the dialog of an answered question takes to go, in milliseconds. */
const fadingTime = 200

/** All that the window asks, of every kind: no question lies down over another one, under a pointer that is on its way. */
let asked: readonly Asked[] = []
let shown: Asked | null = null
const listeners = new Set<() => void>()

/** By kind of question: how many dialogs for it are on the page. */
const dialogs = new Map<object, number>()
let isDialogMissing = false
/** In milliseconds. */
const longestFetch = 5_000
const drawingTime = 500

function show(next: Asked | null): void {
  shown = next
  for (const listener of listeners) listener()
  void giveUpUnseen()
}

/** For whoever draws the dialogs of the window, when one could not be fetched. */
export function noteMissingDialog(): void {
  isDialogMissing = true
  void giveUpUnseen()
}

/** A question that nobody can see would hold up all others. */
async function giveUpUnseen(): Promise<void> {
  const unseen = shown
  if (!unseen || !isDialogMissing || dialogs.has(unseen.kind)) return
  // By now the dialog may be there.
  await Promise.race([fetchLateModules(), pause(longestFetch)])
  await pause(drawingTime)
  if (shown !== unseen || dialogs.has(unseen.kind)) return
  toast.error(translateNow('layout.view.loadFailed'))
  unseen.decline()
}

function remove(settled: Asked): void {
  asked = asked.filter((other) => other !== settled)
  if (settled !== shown) return
  show(null)
  if (asked.length > 0) setTimeout(() => !shown && asked[0] && show(asked[0]), fadingTime)
}

/** Whether some question of the window waits for its answer. */
export const isAnybodyAsked = (): boolean => asked.length > 0

/** Gives each question its cautious answer, also those that nobody has seen yet. */
export function declineQuestions(): void {
  for (const { decline } of asked) decline()
}

// What was asked about one server must not happen on the next one.
onRuntimeEndpointChanged(declineQuestions)

/** Something that code outside the views asks a person through a dialog of the window. `cautious` is the answer of whoever closes it. */
export function createQuestion<Request, Decision>(cautious: Decision): Question<Request, Decision> {
  type Own = Asked & { request: Request; settle: (decision: Decision) => void }
  const kind = {}
  const findShown = () => (shown?.kind === kind ? (shown as Own) : null)
  return {
    ask: (request, signal) =>
      new Promise((resolve) => {
        // A field asks when Enter is pressed, and again when the dialog takes the focus from it.
        const isAsked = asked.some((other) => other.kind === kind && JSON.stringify(other.request) === JSON.stringify(request))
        if (isAsked || signal?.aborted) return resolve(cautious)
        const settle = (decision: Decision) => {
          signal?.removeEventListener('abort', decline)
          remove(own)
          resolve(decision)
        }
        const decline = () => settle(cautious)
        const own: Own = { kind, request, decline, settle }
        signal?.addEventListener('abort', decline)
        asked = [...asked, own]
        if (asked.length === 1) show(own)
      }),
    answer: (decision) => findShown()?.settle(decision),
    useRequest: () =>
      useSyncExternalStore(
        (listener) => {
          listeners.add(listener)
          dialogs.set(kind, (dialogs.get(kind) ?? 0) + 1)
          return () => {
            listeners.delete(listener)
            const others = dialogs.get(kind)! - 1
            if (others > 0) dialogs.set(kind, others)
            else dialogs.delete(kind)
          }
        },
        () => findShown()?.request ?? null,
      ),
  }
}
