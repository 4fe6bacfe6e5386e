/*
 * Enters what extensions declare into the registries of the window and answers with functions that
 * take it out again. `enterContributions` waits for the icon, then `enterAll` collects one leaving
 * function for each contribution, or undefined where the extension has nothing of that kind.
 * `enterCommands` handles all extensions together, as names can clash between them and with
 * built-in commands. Kept views and the commands already warned about are shared by the whole
 * module and outlive single entries.
 */
import { humanizeToolName } from '../../chat/tools/tool-registry'
import type { Guest } from '../../contract/extensions'
import { listOwnCommands } from '../../kit/editor/suggestions/built-in-commands'
import { enterItemOpener } from '../../kit/extension-items'
import { enterLinkingExtension } from '../../kit/extension-links'
import { enterFileEditor } from '../../kit/files/file-editors'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { enterAttachable } from '../../shell/chat/attachables'
import { enterComposerCommand } from '../../shell/chat/composer-commands'
import { enterExtensionTools } from '../../shell/chat/extension-tools'
import { messageActions } from '../../shell/chat/message-actions'
import { workStatusParts } from '../../shell/chat/work-status-parts'
import { registerContextSurface } from '../../shell/context-panel/context-surface-views'
import { pluginSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { sessionMenuItems } from '../../shell/session-menu'
import { useUIStore } from '../../shell/ui-store'
import { extensionSectionId } from '../../shell/work-status-sections'
import { EntryIcon } from '../../ui/icons/entry-icon'
import { DropdownMenuItem } from '../../ui/popups/dropdown-menu'
import type { LoadAnyView, LoadView } from '../../ui/late-view'
import { toast } from '../../ui/toast'
import { type GuestAction, messagePayload, runExtensionAction, runExtensionCommand, sessionPayload } from '../services/run-action'
import { describeLinking } from '../state/guests-store'
import { openAttachDialog, reopenItem } from './attach-dialog'
import { findExtensionIcon } from './extension-icon'
import { sectionOf } from './status-section'

/** Enters all that an extension adds to the window, in the place of what an earlier version has. Answers how to take it out again. */
export function enterContributions(guest: Guest, leaveFormer?: () => void): () => void {
  // Until the icon is found, the entries of the former version are still in place, so leaving
  // early has to take those out.
  let leave: Leaving = leaveFormer
  let isOver = false
  void findExtensionIcon(guest).then((icon) => {
    // Whoever took this out meanwhile has already called `leave`. Entering now would add entries
    // that nobody can remove. Otherwise the former ones go right before the new ones come, so
    // there is no wait for the icon with neither in place.
    if (isOver) return
    leaveFormer?.()
    leave = enterAll(guest, icon)
  })
  return () => {
    isOver = true
    leave?.()
  }
}

function enterAll(guest: Guest, icon: string | undefined): () => void {
  const { actions } = guest
  // An attached item can be opened again only where there is somewhere to show it: the dialog, or
  // a page of the extension's own. Contributions that don't apply leave undefined in this list,
  // which the last line skips.
  const leavings = [
    enterLinkingExtension(guest.id, describeLinking(guest)),
    enterPanel(guest, icon),
    enterPicker(guest, icon),
    guest.attach?.mode === 'dialog' || guest.entry ? enterItemOpener(guest.id, (item, chat) => reopenItem(guest, item, chat)) : undefined,
    enterSection(guest, icon),
    enterTools(guest, icon),
    ...guest.fileEditors.map((editor) => enterEditor(guest, editor)),
    ...actions.map((action) =>
      action.where === 'message' ? enterMessageAction(guest, action, icon) : enterSessionAction(guest, action, icon),
    ),
  ]
  return () => leavings.forEach((leave) => leave?.())
}

type Leaving = (() => void) | undefined

const views = new Map<string, LoadAnyView>()

/** The same view for all versions of an extension: another one would end its open pages. */
function keepView<Props>(key: string, load: LoadView<Props>): LoadView<Props> {
  // The first loader for a key stays and later ones are dropped. So a loader may use only what its
  // key covers: the id for a panel, and id, editor and label for an editor. Anything else would
  // stay as it was in the first version.
  if (!views.has(key)) views.set(key, load)
  return views.get(key) as LoadView<Props>
}

function enterPanel(guest: Guest, icon: string | undefined): Leaving {
  const { id, name, entry, panel, surface } = guest
  // Without an entry page or a screen there is nothing to show in the context panel.
  if (!entry && !surface) return undefined
  const mode = pluginSurfaceMode(id)
  const { contextSurfaceZones, moveContextSurfaceToZone, contextRailOrder } = useUIStore.getState()
  // Only at first: after that it is where the user has put it. With a screen, its page stands there beside that.
  if (panel?.dock && !surface && !contextSurfaceZones[mode] && !contextRailOrder.includes(mode)) moveContextSurfaceToZone(mode, panel.dock)
  return registerContextSurface(mode, {
    load: keepView(id, () =>
      import('./extension-panel').then(({ ExtensionPanel }) => (place) => <ExtensionPanel {...place} guestId={id} />),
    ),
    railSurface: { id: mode, mode, icon: 'puzzle', iconSrc: icon, label: name, availability: 'always' },
  })
}

function enterPicker(guest: Guest, iconSrc: string | undefined): Leaving {
  const { id, name, attach } = guest
  return (
    attach &&
    enterAttachable({
      id: `extension:${id}`,
      icon: 'puzzle',
      iconSrc,
      labelKey: { text: name },
      // Holds the guest of this version, so a changed attach mode takes effect once the new
      // version is entered.
      choose: (target) => openAttachDialog(guest, target),
    })
  )
}

function enterSection(guest: Guest, icon: string | undefined): Leaving {
  return guest.statusEntry ? workStatusParts.enter(extensionSectionId(guest.id), async () => sectionOf(guest, icon)) : undefined
}

function enterTools({ id, tools }: Guest, iconSrc: string | undefined): Leaving {
  // The key joins extension and tool: "list_files" of "tour" becomes "extension-tour_list_files".
  // A tool without a title gets one made from its name.
  const entries = tools.map(({ name, title }) => [`extension-${id}_${name}`, { title: title ?? humanizeToolName(name), iconSrc }])
  return tools.length > 0 ? enterExtensionTools(Object.fromEntries(entries)) : undefined
}

function enterEditor(guest: Guest, { id: editorId, label = guest.name, patterns, binary = false }: Guest['fileEditors'][number]): Leaving {
  // Serves both as the key of the kept view and as the props it passes on. A new label therefore
  // gives a new view, while changed patterns keep the old one and its open pages.
  const own = { guestId: guest.id, editorId, label }
  return enterFileEditor({
    id: `${guest.id}:${editorId}`,
    label,
    patterns,
    takesBytes: binary,
    load: keepView(JSON.stringify(own), () =>
      import('./extension-editor').then(({ ExtensionEditor }) => (props) => <ExtensionEditor {...props} {...own} />),
    ),
  })
}

/** Of all extensions, in the place of those entered before. Of two with the same name the first in the list counts. */
export function enterCommands(guests: readonly Guest[], leaveFormer?: () => void): () => void {
  // The former commands go first, so that an unchanged command doesn't meet its own earlier entry.
  leaveFormer?.()
  const leavings = guests.flatMap((guest) =>
    guest.commands.map(({ name, description }) => {
      // A built-in command wins over an extension's. `noteIgnored` answers undefined, which
      // `flatMap` keeps in the list and the leaving below passes over.
      if (listOwnCommands().some((command) => command.name === name)) return noteIgnored(guest.id, name)
      return enterComposerCommand({
        name,
        descriptionKey: { text: description ?? guest.name },
        worksInDraft: true,
        takesWords: true,
        yields: true,
        // For a session, the directory is looked up by its id, whatever the composer says. Only a
        // draft uses the composer's directory, with an empty one turned into null.
        run: ({ sessionId, directory }, argument) => {
          return runExtensionCommand(guest, name, argument, {
            sessionId,
            directory: sessionId === null ? directory || null : getDirectoryForSession(sessionId),
          })
        },
      })
    }),
  )
  return () => leavings.forEach((leave) => leave?.())
}

/**
 * Commands are entered anew in place of former ones, so without this set the same clash would be
 * logged each time.
 */
const ignored = new Set<string>()

function noteIgnored(guestId: string, name: string): undefined {
  if (ignored.has(`${guestId} ${name}`)) return
  ignored.add(`${guestId} ${name}`)
  console.warn(`[guests] Extension "${guestId}" declared /${name}, which already exists; the extension's command is ignored.`)
}

function enterMessageAction(guest: Guest, action: GuestAction, iconSrc: string | undefined): Leaving {
  return messageActions.enter(`extension:${guest.id}:${action.id}`, async () => (message, text) => {
    const { id, role } = message
    // No action for a message without text, or from a role other than user and assistant. An
    // action that names no roles is offered for both.
    if (!text || (role !== 'user' && role !== 'assistant') || (action.roles && !action.roles.includes(role))) return null
    const run = () => {
      // Looked up when the action is chosen, not when it is offered. If the session is not in the
      // global list then, nothing runs.
      const session = useGlobalSessions.getState().entityById.get(message.sessionID)
      if (session) void runExtensionAction(guest, action, messagePayload(action, session, { id, role }, text))
    }
    return { id: `guest:${guest.id}:${action.id}`, label: action.label, hint: guest.name, icon: 'puzzle', iconSrc, onSelect: run }
  })
}

function enterSessionAction(guest: Guest, action: GuestAction, iconSrc: string | undefined): Leaving {
  return sessionMenuItems.enter(`extension:${guest.id}:${action.id}`, async () => ({ session }) => {
    const run = () => {
      // The payload has to be gathered before the action can run. The second handler hears only a
      // failure of that gathering and shows it under the action's label.
      sessionPayload(guest.id, action, session).then(
        (payload) => runExtensionAction(guest, action, payload),
        (error: unknown) => toast.failure(action.label, error),
      )
    }
    return (
      <DropdownMenuItem onSelect={run}>
        <EntryIcon icon="puzzle" iconSrc={iconSrc} />
        <bdi>{action.label}</bdi>
      </DropdownMenuItem>
    )
  })
}
