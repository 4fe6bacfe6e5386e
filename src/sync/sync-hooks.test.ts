/* oxlint-disable react/rules-of-hooks -- every hook here is called by a view of its own, see `mount` */
import { createElement, type ReactNode } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../lib/pause'
import type { MessageRecord, PartRecord, SessionRecord } from '../runtime/opencode/records'
import { type ChildStoreState, noteChangedParts } from './directories/child-store'
import { ChildStoreRegistry, setChildStoreRegistry } from './directories/child-store-registry'
import { type SyncContext, SyncContextObject } from './sync-context'
import { usePartsByMessageIds, useSessionMessageList, useSessionRenderable } from './message-hooks'
import {
  useChildStoreSelector,
  useSessionMessagesSelector,
  useSessionFolder,
  useSessionPermissions,
  useSessionRecord,
  useSessionStatus,
} from './sync-hooks'

const directory = '/project'
/**
 * Made anew for each test together with the root, so no store or mounted view carries over from
 * one test to the next.
 */
let registry: ChildStoreRegistry
let root: Root

beforeEach(() => {
  // Views that draw nothing need no more of a document than this.
  const document = Object.assign(new EventTarget(), { nodeType: 9, activeElement: null })
  // React checks `nodeType` before it takes a container, and adds its event listeners to the
  // container and to the owner document. That is why both are real event targets.
  const element = { nodeType: 1, nodeName: 'DIV', tagName: 'DIV', ownerDocument: document, textContent: '' }
  const host = Object.assign(new EventTarget(), element)
  // When React commits, it compares the focused element with `window.HTMLIFrameElement` by
  // `instanceof`, which throws if there is no class to compare with.
  vi.stubGlobal('window', Object.assign(new EventTarget(), { document, HTMLIFrameElement: class {} }))
  vi.stubGlobal('document', document)
  registry = new ChildStoreRegistry()
  setChildStoreRegistry(registry)
  // The store is filled before anything is mounted, so the first drawing already finds sessions,
  // messages and parts.
  registry.ensureChild(directory, { bootstrap: false }).setState(initialState())
  root = createRoot(host as unknown as Element)
})

/**
 * Nothing here runs inside `act`, so React draws on its own schedule. The wait lets it finish
 * before a test looks at the result.
 */
const settle = () => pause(20)

afterEach(async () => {
  // The views go first: while they are taken down, React and the cleanups of effects still need
  // the registry and the stubbed globals.
  root.unmount()
  await settle()
  setChildStoreRegistry(null)
  vi.unstubAllGlobals()
})

const session = (id: string, fields: Partial<SessionRecord> = {}) => {
  return { id, title: id, directory, time: { created: 1, updated: 1 }, ...fields } as SessionRecord
}
/**
 * The creation time is the number after the first letter, so `m2` was created at 2. An id without
 * digits there would give NaN.
 */
const message = (id: string, sessionID: string, role = 'assistant') => {
  return { id, sessionID, role, time: { created: Number(id.slice(1)) } } as MessageRecord
}
const text = (messageID: string, value: string) => {
  return [{ id: `${messageID}-text`, messageID, type: 'text', text: value, time: {} } as PartRecord]
}

/**
 * Built by a function, so that each test gets objects of its own. Session `c` is a child of `a`,
 * which the permissions test relies on, and `a` comes first, because the tests replace it by
 * position.
 */
function initialState(): Partial<ChildStoreState> {
  return {
    session: [session('a'), session('b'), session('c', { parentID: 'a' })],
    message: { a: [message('m1', 'a', 'user'), message('m2', 'a')], b: [message('m3', 'b')] },
    part: { m1: text('m1', 'Hello'), m2: text('m2', 'H'), m3: text('m3', 'B') },
  }
}

type Probes<Values> = { [Name in keyof Values]: () => Values[Name] }

/** Mounts a view for each hook and tells how often it was drawn since the last question, and what it got. */
async function mount<Values extends Record<string, unknown>>(probes: Probes<Values>) {
  const drawn = new Map<string, number>()
  const values = {} as Values
  // Each hook gets a component of its own and the parent is rendered only once. A component drawn
  // later was therefore woken by its own hook, not by a neighbour.
  const views = Object.entries(probes).map(([name, use]) =>
    createElement(
      function Probe() {
        drawn.set(name, (drawn.get(name) ?? 0) + 1)
        values[name as keyof Values] = use() as Values[keyof Values]
        return null
      },
      { key: name },
    ),
  )
  const currentDirectory = { get: () => directory, subscribe: () => () => {} }
  // Only the fields given here can be read. The cast hides that `sdk` and `messageLoader` are
  // absent.
  const value = { childStores: registry, runtimeKey: 'test', currentDirectory } as unknown as SyncContext
  root.render(createElement(SyncContextObject.Provider, { value }, views as ReactNode))
  await settle()
  // Drawings caused by mounting must not count as answers to the first change.
  drawn.clear()
  return {
    values,
    // Answers the sorted names of the views drawn since the last question. A view drawn twice is
    // named once, and `values` keeps the last result of a view that was not drawn.
    async woken(change: () => void): Promise<string[]> {
      change()
      await settle()
      const names = [...drawn.keys()].sort()
      drawn.clear()
      return names
    },
  }
}

function change(make: (state: ChildStoreState) => Partial<ChildStoreState>): () => void {
  return () => registry.update(directory, make)
}

/**
 * The changed message is noted before the update, so the note is already there when the update
 * wakes listeners. Other messages keep their part arrays.
 */
function grow(sessionID: string, messageID: string, value: string): () => void {
  return () => {
    noteChangedParts(registry.getChild(directory)!, sessionID, messageID)
    registry.update(directory, ({ part }) => ({ part: { ...part, [messageID]: text(messageID, value) } }))
  }
}

test('a view wakes only for what it shows', async () => {
  // These inputs are made outside the probes to stay the same objects across drawings. A new array
  // or function each time could pass for a change.
  const noIds: string[] = []
  const ids = ['m1']
  const asTheyAre = (messages: readonly MessageRecord[]) => messages
  const { values, woken } = await mount({
    list: () => useSessionMessageList('a'),
    otherList: () => useSessionMessageList('b'),
    messages: () => useSessionMessagesSelector('a', undefined, asTheyAre),
    renderable: () => useSessionRenderable('a'),
    status: () => useSessionStatus('a'),
    record: () => useSessionRecord('a', directory),
    parts: () => usePartsByMessageIds(ids),
    noParts: () => usePartsByMessageIds(noIds),
    permissions: () => useSessionPermissions('a'),
    count: () => useChildStoreSelector(({ session: sessions }) => sessions.length),
  })
  // Held on to here, because the next drawing replaces `values.list`.
  const [before] = [values.list]
  expect(await woken(grow('a', 'm2', 'He'))).toEqual(['list'])
  // `m1` did not change, so its entry stays the same object although the list around it is new.
  expect(values.list[0]).toBe(before[0])
  expect(await woken(grow('b', 'm3', 'Bo'))).toEqual(['otherList'])
  // `m1` is the one id that `parts` asks for, so this time it wakes along with the list. The
  // growth of `m2` left it asleep.
  expect(await woken(grow('a', 'm1', 'Hello!'))).toEqual(['list', 'parts'])
  expect(await woken(change(() => ({ session_status: { a: { type: 'busy' } } })))).toEqual(['status'])
  // The request belongs to the child `c`, yet the view of its parent `a` has to show it.
  const request = { id: 'p', sessionID: 'c', action: 'edit', resources: [] }
  expect(await woken(change(() => ({ permission: { c: [request] } })))).toEqual(['permissions'])
  expect(values.permissions).toEqual([request])
  const add = change(({ message: held }) => ({ message: { ...held, a: [...held.a!, message('m4', 'a')] } }))
  expect(await woken(add)).toEqual(['list', 'messages'])
  // The session array is new, but its length is still 3 and `a` has no revert, so neither `count`
  // nor `list` wakes.
  const rename = change(({ session: [, ...others] }) => ({ session: [session('a', { title: 'New' }), ...others] }))
  expect(await woken(rename)).toEqual(['record'])
})

test('a revert hides messages without any change of them, and held back parts stay as they were', async () => {
  const { values, woken } = await mount({
    list: () => useSessionMessageList('a'),
    held: () => useSessionMessageList('a', null, { suspendPartUpdates: true, suspendPartUpdatesForMessageId: 'm2' }),
    disabled: () => useSessionMessageList('a', null, { enabled: false }),
  })
  const heldBefore = values.held
  expect(await woken(grow('a', 'm2', 'He'))).toEqual(['list'])
  expect(values.held).toBe(heldBefore)
  // Replaces `a` with a fresh record, so a call without an id lifts the revert. `wholeHistories`
  // is set each time, too, and falls back to empty unless `isWhole` is given.
  const revert = (messageID?: string, isWhole = false) =>
    change(({ session: [, ...others] }) => {
      const wholeHistories: Record<string, true> = isWhole ? { a: true } : {}
      return { session: [session('a', messageID ? { revert: { messageID } } : {}), ...others], wholeHistories }
    })
  const shown = () => values.list.map(({ info }) => info.id)
  // Holding back covers parts only, so a revert still reaches `held`. Reverting to `m2` hides that
  // message itself and leaves `m1`.
  expect(await woken(revert('m2'))).toEqual(['held', 'list'])
  expect(shown()).toEqual(['m1'])
  // A message that is not loaded is older than all that are, and takes them back. Where all are loaded there is no such message.
  await woken(revert('m0'))
  expect(shown()).toEqual([])
  await woken(revert('m9', true))
  expect(shown()).toEqual(['m1', 'm2'])
  await woken(revert())
  expect(shown()).toEqual(['m1', 'm2'])
  expect(values.disabled).toEqual([])
})

test('after a change of the server a view shows nothing of the old one', async () => {
  const { values, woken } = await mount({ list: () => useSessionMessageList('a'), record: () => useSessionRecord('a') })
  expect(values.list).toHaveLength(2)
  // The runtime key in the context stays `test`, so `useFolderStore` has no cause to make the
  // store again, and the views are left without one.
  expect(await woken(() => registry.reset())).toEqual(['list', 'record'])
  expect(values).toEqual({ list: [], record: undefined })
})

test('a session works where the list of that folder has it, whatever one that it has left still says', async () => {
  const former = registry.ensureChild('/former', { bootstrap: false })
  former.setState({ session: [session('a', { directory: '/former' })] })
  // Takes `a` out of this folder's list, so that only `/former` has it at first.
  registry.update(directory, () => ({ session: [] }))
  const { values, woken } = await mount({ folder: () => useSessionFolder('a', null) })
  expect(values.folder).toBe('/former')
  // It was read there once more on its way to a third folder, and is back here by now.
  former.setState({ session: [session('a', { directory: '/third' })] })
  // Both lists now hold `a`. The one of `/former` places it in `/third`, which is not its own
  // folder, while the one of `/project` names `/project` itself and therefore decides.
  expect(await woken(() => registry.update(directory, () => ({ session: [session('a')] })))).toEqual(['folder'])
  expect(values.folder).toBe(directory)
})
