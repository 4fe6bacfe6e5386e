/*
 * Builds the object that submitting works through, and ties it to the readback. A send may offer
 * its text to the readback through `offerToReadback`; an accepted reading comes back through
 * `sendReading`, which submits again. Whatever changes between renders is reached through a ref,
 * so the composer is rebuilt only for a new target.
 */
import { type ReactNode, useLayoutEffect, useMemo, useRef } from 'react'
import { readWindowChoice, type SendChoice } from '../../config/choices/send-choice'
import { useChatActions, useExpandedInput } from '../../sessions/chat-scope'
import { useUIStore } from '../../shell/ui-store'
import { focusForKeys } from '../../ui/finger-at-work'
import type { ComposerEditorHandle } from '../../kit/editor/editor-types'
import type { ComposerSelection } from '../../kit/pickers/use-session-selection'
import { useReadback } from '../readback/use-readback'
import type { Composer, ComposerTarget } from './composer-types'
import { changeComposerText, getComposerText } from './content/composer-texts'
import { submitComposer } from './submit/submit-composer'

/** The composer keeps its identity for as long as its target does: what is memoised on it stays still. */
export function useComposer(
  target: ComposerTarget,
  selection: ComposerSelection | null,
  onMessageSent: (() => void) | undefined,
): { composer: Composer; readbackPanel: ReactNode } {
  const editor = useRef<ComposerEditorHandle>(null)
  const { openTimelineDialog } = useChatActions()
  const { setExpanded } = useExpandedInput()
  const readback = useReadback({
    enabled: useUIStore((state) => state.readbackEnabled),
    sessionId: target.identity.sessionId,
    directory: target.directory,
    readWritten,
    onAccept: sendReading,
  })
  const current = { selection, onMessageSent, openTimelineDialog, setExpanded, intercept: readback.intercept }
  const latest = useRef(current)
  // Without a dependency list this runs after each commit, so callbacks see values of a render
  // that really took place.
  useLayoutEffect(() => {
    latest.current = current
  })

  // Only `target` is a dependency. Any other changing value must be read through `latest`, or the
  // composer would keep the one from the render that built it.
  const composer = useMemo(
    (): Composer => ({
      target,
      editor,
      readChoice: () => toSendChoice(latest.current.selection),
      openTimeline: () => latest.current.openTimelineDialog(),
      offerToReadback: (text, force) => latest.current.intercept(text, { force }),
      onSent({ keepsFocus, keepsPlace } = {}) {
        if (useUIStore.getState().isMobile) editor.current?.blur()
        // Whoever has typed is in the field still.
        else if (!keepsFocus) focusForKeys({ focus: () => editor.current?.focus() })
        if (target.side?.isActive) return
        latest.current.setExpanded(false)
        // `keepsPlace` is set for a message that went into the queue.
        if (!keepsPlace) latest.current.onMessageSent?.()
      },
    }),
    [target],
  )

  function readWritten(): string {
    return getComposerText(target.identity).text.trim()
  }

  /** A reading takes the place of the text that was read. What the user has written since stays for the next message. */
  function sendReading(text: string, readText: string): void {
    // The field may hold the read text or already the reading. 'skip' keeps the reading from being
    // offered once more.
    if ([text, readText].includes(readWritten())) {
      changeComposerText(target.identity, { text })
      return void submitComposer(composer, { readback: 'skip' })
    }
    // The field is cut only once the message is sent, so a refused send leaves it whole.
    const onSent: Composer['onSent'] = (options) => {
      const written = readWritten()
      const added = written.slice(readText.length)
      // With "fix it" read and "fix it now" written, "now" stays. "fix items" goes on with a
      // letter, so it is another word and stays untouched.
      if (written.startsWith(readText) && !/^[\p{L}\p{N}]/u.test(added)) changeComposerText(target.identity, { text: added.trimStart() })
      composer.onSent(options)
    }
    void submitComposer({ ...composer, onSent }, { presetText: text })
  }

  return { composer, readbackPanel: readback.panel }
}

function toSendChoice(selection: ComposerSelection | null): SendChoice | null {
  if (!selection) return readWindowChoice()
  const { model, agent, variant } = selection
  // Null, for want of either id, makes `hasModel` hold the send once the providers are loaded.
  return model?.providerId && model.modelId ? { providerID: model.providerId, modelID: model.modelId, agent, variant } : null
}
