import { create } from 'zustand'
import { randomId } from '../../lib/random-id'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { ContentPlace } from '../../sessions/drafts/content-place'
import { ExtensionFrame, type FrameTask } from '../frames/extension-frame'
import type { ActionPayload, ExtensionItem, FrameNote, HostMessage } from '../frames/frame-messages'
import { findComposer } from '../services/composer'

// Commands and actions of extensions, each in a page of its own that nobody sees and that ends with its answer.

type Question = { type: 'resolve'; payload: { command: string; args: string } } | { type: 'action'; payload: ActionPayload }
type Place = { guestId: string; directory: string | null; sessionId: string | null }
/** `reason` "unavailable": the page did not answer, in time or at all. */
export type RunOutcome = { ok: true; item: ExtensionItem | null } | { ok: false; error: string | null }

type Run = Place & { id: string; composer: ContentPlace; task: FrameTask; end(outcome: RunOutcome): void }

const useRuns = create<{ runs: readonly Run[] }>()(() => ({ runs: [] }))

registerRuntimeReset('caches', () => useRuns.getState().runs.forEach(({ end }) => end({ ok: false, error: null })))

/** In milliseconds: a command is waited for, an action may ask a model first. */
const longest = { resolve: 20_000, action: 180_000 }
/** In milliseconds, once it is loaded: a page says hello when it listens, which its scripts may do later. Some never say it. */
const longestSilence = 3_000

export function runInBackground(place: Place, question: Question): Promise<RunOutcome> {
  const id = randomId()
  return new Promise((resolve) => {
    const end = (outcome: RunOutcome) => {
      clearTimeout(timer)
      useRuns.setState(({ runs }) => ({ runs: runs.filter((run) => run.id !== id) }))
      resolve(outcome)
    }
    const timer = setTimeout(() => end({ ok: false, error: null }), longest[question.type])
    let isAsked = false
    let silence: ReturnType<typeof setTimeout> | undefined
    const task: FrameTask = {
      connect(post, hasSaidHello) {
        const ask = () => {
          isAsked = true
          post({ id, ...question } as HostMessage)
        }
        // A page that loads anew has begun already.
        if (isAsked) return
        if (hasSaidHello) ask()
        else silence = setTimeout(ask, longestSilence)
      },
      disconnect: () => clearTimeout(silence),
      hear: (note) => void (isAnswerTo(note, id) && end(readOutcome(note))),
      isRunning: () => true,
    }
    // When the run ends, the user may look at another session.
    const composer = findComposer(place.sessionId, place.directory)
    useRuns.setState(({ runs }) => ({ runs: [...runs, { ...place, id, composer, task, end }] }))
  })
}

type Answer = Extract<FrameNote, { type: 'action-result' | 'resolve-result' }>

function isAnswerTo(note: FrameNote, id: string): note is Answer {
  return (note.type === 'action-result' || note.type === 'resolve-result') && note.id === id
}

function readOutcome({ payload }: Answer): RunOutcome {
  if ('error' in payload) return { ok: false, error: payload.error }
  return { ok: true, item: 'item' in payload ? payload.item : null }
}

/** The pages themselves. They have no size and take no keys. */
export function BackgroundRuns() {
  const runs = useRuns((state) => state.runs)
  return runs.map(({ id, end, ...run }) => (
    <div key={id} aria-hidden inert className="pointer-events-none fixed size-0 overflow-hidden">
      <ExtensionFrame
        {...run}
        surface="background"
        onDismiss={() => end({ ok: false, error: null })}
        onFailure={() => end({ ok: false, error: null })}
      />
    </div>
  ))
}
