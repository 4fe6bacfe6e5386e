/*
 * Plays several browsers at real test servers and checks that their projects and session folders
 * come together without loss. Each window that is opened has stores of its own, while windows of
 * the same device share what that browser has kept. A test changes something in one window, lets
 * it be sent, and then reads it in another window or in one that is opened anew. Saving and
 * rereading take time, so the pauses are part of the steps. The two servers live as long as the
 * whole run, and what one test leaves there is still there in the next.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../lib/pause'
import { createTestBrowser } from '../shell/test-browser'
import { openDeviceWindow, openLonelyServer, type TestDevice } from './test-device'

// What several devices do at one server, and one device at several servers.

let server: Awaited<ReturnType<typeof openLonelyServer>>
let otherServer: typeof server
let desk: TestDevice
let phone: TestDevice

beforeAll(async () => {
  // Windows that are left behind go on asking servers that are closed.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Because the tests share these servers, each one uses folder scopes of its own, such as /p, /s
  // and /u, and tests that need an empty server open another.
  server = await openLonelyServer()
  otherServer = await openLonelyServer()
})

afterAll(async () => {
  await Promise.all([server.close(), otherServer.close()])
  vi.unstubAllGlobals()
})

// New browsers have nothing stored, so a window starts with an old copy just where the same test
// has opened one on that device before.
beforeEach(() => {
  desk = createTestBrowser()
  phone = createTestBrowser()
})

type Page = Awaited<ReturnType<typeof openDeviceWindow>>
const labels = ({ useProjectsStore }: Page) => useProjectsStore.getState().projects.map(({ label }) => label)
const active = ({ useProjectsStore }: Page) => useProjectsStore.getState().getActiveProject()?.label
const folder = ({ useDirectoryStore }: Page) => useDirectoryStore.getState().currentDirectory

/** What the user looks at is read first. */
async function comeBack(): Promise<void> {
  // The event gives no promise to wait for, so the pause has to leave time for the reading that it
  // sets off.
  window.dispatchEvent(new Event('focus'))
  await pause(300)
}

test('every window shows the projects that the server knows', async () => {
  const [alpha, beta, gamma] = await Promise.all(['alpha', 'beta', 'gamma'].map(server.makeFolder))
  // The icon has to be there before the project is added, for the other window expects it to be
  // found.
  await writeFile(join(alpha!, 'favicon.svg'), '<svg/>')
  const one = await openDeviceWindow(desk, server.address)
  await one.act(async () => {
    await one.synchronize()
    // Four entries make two projects: the slash at the end is dropped, the second alpha is a
    // duplicate and the blank one is skipped. The first of them becomes active.
    await one.addProjects([alpha!, `${beta}/`, alpha!, ' '])
  })
  expect([labels(one), active(one), folder(one)]).toEqual([['alpha', 'beta'], 'alpha', alpha])

  const other = await openDeviceWindow(phone, server.address)
  await other.act(() => other.synchronize())
  expect([labels(other), active(other), folder(other)]).toEqual([['alpha', 'beta'], 'alpha', alpha])
  expect(other.useProjectsStore.getState().projects[0]?.iconImage).toMatchObject({ source: 'discovered' })

  const [alphaId = '', betaId = ''] = one.useProjectsStore.getState().projects.map(({ id }) => id)
  // The name and the order belong to the server and reach the other window. Which project is
  // active is a matter of each window, so the other one stays with alpha.
  await one.act(() => {
    one.useProjectsStore.getState().updateProjectMeta(betaId, { label: 'Second' })
    one.useProjectsStore.getState().editProjects((projects) => projects.toReversed())
    one.setActiveProject(betaId)
  })
  // Whoever comes back to the other window finds it up to date, with its own project active.
  await other.act(comeBack)
  expect([labels(other), active(other)]).toEqual([['Second', 'alpha'], 'alpha'])
  // The project that is removed is the active one, so the window has to move to the one that is
  // left, along with its folder.
  await other.act(() => other.removeProject(alphaId))
  expect([labels(other), active(other), folder(other)]).toEqual([['Second'], 'Second', beta])

  // This window has not heard of it, and its copy is old when it opens the next time.
  const reopened = await openDeviceWindow(desk, server.address)
  await reopened.act(async () => {
    expect(labels(reopened)).toEqual(['Second', 'alpha'])
    // gamma is added on top of the old copy, which still holds alpha. Synchronizing has to keep
    // the new project without bringing back the one that was removed elsewhere.
    await reopened.addProject(gamma!)
    await reopened.synchronize()
  })
  expect([labels(reopened), active(reopened)]).toEqual([['Second', 'gamma'], 'gamma'])
  await other.act(comeBack)
  expect(labels(other)).toEqual(['Second', 'gamma'])
})

test('what two windows change at the same time both counts', async () => {
  const [kept, closed, mine, theirs] = await Promise.all(['kept', 'closed', 'mine', 'theirs'].map(server.makeFolder))
  const one = await openDeviceWindow(desk, server.address)
  await one.act(async () => {
    await one.synchronize()
    await one.addProjects([kept!, closed!])
  })
  const other = await openDeviceWindow(phone, server.address)
  await other.act(() => other.synchronize())

  // Neither hears of the other.
  const [keptId, closedId] = ['kept', 'closed'].map((name) => {
    return one.useProjectsStore.getState().projects.find(({ label }) => label === name)!.id
  }) as [string, string]
  await one.act(async () => {
    await one.addProject(mine!)
    one.removeProject(closedId)
  })
  // This window still shows 'closed' and gives it a color. The removal in the other window
  // outweighs that, so the project does not come back.
  await other.act(async () => {
    await other.addProject(theirs!)
    other.useProjectsStore.getState().updateProjectMeta(keptId, { label: 'Renamed' })
    other.useProjectsStore.getState().updateProjectMeta(closedId, { color: 'red' })
  })
  for (const page of [one, other]) {
    await page.act(comeBack)
    // The server still has the projects of the test before, which the filter leaves out.
    expect(labels(page).filter((label) => ['Renamed', 'mine', 'theirs', 'closed'].includes(label!))).toEqual(['Renamed', 'mine', 'theirs'])
  }
})

test('a window that comes back to its session stays there, whatever another device opened meanwhile', async () => {
  const [alpha = '', beta = ''] = await Promise.all(['here', 'there'].map(server.makeFolder))
  const left = await openDeviceWindow(desk, server.address)
  await left.act(async () => {
    await left.synchronize()
    await left.addProjects([alpha, beta])
  })
  const other = await openDeviceWindow(phone, server.address)
  await other.act(async () => {
    await other.synchronize()
    // beta is known already; opening it again on the phone makes it the project that was opened
    // last.
    await other.addProject(beta)
  })
  // The desk has an old copy of the projects, and the new browser has none; neither may lose the
  // session's place.
  for (const device of [desk, createTestBrowser()]) {
    const page = await openDeviceWindow(device, server.address)
    // It is imported after the window has been opened, because the expectation needs the module
    // that works on the stores of this very page.
    const { setCurrentSession } = await import('./current-session')
    await page.act(async () => {
      // The session is shown before the server answers. The answer therefore meets a session on
      // screen and must not lead the window away to beta.
      setCurrentSession('ses_shown', alpha)
      await page.synchronize()
    })
    expect([active(page), folder(page)]).toEqual(['here', alpha])
  }
})

/**
 * Turns each folder into one line: its name, its sessions in order, and a dash if it is collapsed.
 * 'New folder s2 -' is a collapsed folder with one session.
 */
const folders = ({ useSessionFoldersStore }: Page) => {
  const { foldersMap, collapsedFolderIds } = useSessionFoldersStore.getState()
  return Object.entries(foldersMap).map(([scope, list]) => [
    scope,
    ...list.map(({ id, name, sessionIds }) => {
      return [name, ...sessionIds, ...(collapsedFolderIds.has(id) ? ['-'] : [])].join(' ')
    }),
  ])
}

/** Changes of folders are sent a moment later. */
const sending = () => pause(350)

test('windows join their session folders without losing any', async () => {
  const [one, other] = [await openDeviceWindow(desk, server.address), await openDeviceWindow(phone, server.address)]
  await one.act(() => one.loadFoldersFromServer())
  await other.act(() => other.loadFoldersFromServer())
  const mine = one.useSessionFoldersStore.getState()
  // Spaces around a name are cut off, and an empty name becomes 'New folder'.
  const [work, inner, gone] = [mine.createFolder('/p', ' Work '), mine.createFolder('/p', '', null), mine.createFolder('/p', 'Gone')]
  // Deep lies inside Gone, so deleting Gone further down has to take it along.
  mine.createFolder('/p', 'Deep', gone.id)
  await one.act(async () => {
    // s1 is named twice and counts once. s2 leaves Work again in the next step, because a session
    // is in one folder of a scope at a time.
    mine.addSessionsToFolder('/p', work.id, ['s1', 's2', 's1'])
    mine.addSessionToFolder('/p', inner.id, 's2')
    mine.toggleFolderCollapse(inner.id)
    await sending()
  })
  expect(folders(one)).toEqual([['/p', 'Work s1', 'New folder s2 -', 'Gone', 'Deep']])

  // The other window has read before any of them was there.
  await other.act(async () => {
    // This window knows nothing of Work and the others, yet saving its own folder must not wipe
    // them out.
    const folder = other.useSessionFoldersStore.getState().createFolder('/p', 'From the phone')
    other.useSessionFoldersStore.getState().addSessionToFolder('/p', folder.id, 's3')
    await sending()
  })
  await one.act(async () => {
    mine.deleteFolder('/p', gone.id)
    await sending()
  })
  for (const device of [desk, phone]) {
    const reopened = await openDeviceWindow(device, server.address)
    await reopened.act(() => reopened.loadFoldersFromServer())
    const [[scope, ...list]] = folders(reopened) as [string[]]
    // The lines are sorted, since the test is about which folders are there and not about their
    // order.
    expect([scope, list.sort()]).toEqual(['/p', ['From the phone s3', 'New folder s2 -', 'Work s1']])
  }
})

test('a window that slept changes its folders without undoing what others have done meanwhile', async () => {
  const [awake, asleep] = [await openDeviceWindow(desk, server.address), await openDeviceWindow(phone, server.address)]
  const { createFolder, addSessionsToFolder, renameFolder } = awake.useSessionFoldersStore.getState()
  const [work, ideas, old] = [createFolder('/s', 'Work'), createFolder('/s', 'Ideas'), createFolder('/s', 'Old')]
  await awake.act(async () => {
    addSessionsToFolder('/s', work.id, ['s1', 's2', 's3', 's4'])
    addSessionsToFolder('/s', old.id, ['s6', 's7'])
    await sending()
  })
  // What is read here is all that this window knows until its own changes are sent.
  await asleep.act(() => asleep.reloadFoldersFromServer())
  await awake.act(async () => {
    // s2 moves over from Work and s6 from Old, while the sleeping window still sees them in their
    // former places.
    addSessionsToFolder('/s', ideas.id, ['s2', 's5', 's6'])
    renameFolder('/s', work.id, 'Done')
    createFolder('/s', 'Later')
    await sending()
  })

  const { toggleFolderCollapse, removeSessionEverywhere, runtimeKey, ...store } = asleep.useSessionFoldersStore.getState()
  await asleep.act(async () => {
    toggleFolderCollapse(ideas.id)
    store.addSessionToFolder('/s', ideas.id, 's3')
    // The sleeping window still has s6 in Old. Deleting Old takes s7 along, but s6 survives, since
    // it was moved to Ideas meanwhile.
    store.deleteFolder('/s', old.id)
    removeSessionEverywhere(runtimeKey, 's4')
    await sending()
  })
  await awake.act(() => awake.reloadFoldersFromServer())
  for (const window of [awake, asleep]) {
    // Work had s1 to s4: s2 was moved by the first window, s3 by the second, and s4 was removed,
    // which leaves s1. In Ideas s3 comes last, after what was already on the server.
    expect(folders(window).find(([scope]) => scope === '/s')).toEqual(['/s', 'Done s1', 'Ideas s2 s5 s6 s3 -', 'Later'])
  }
})

test('what a window could not send goes out by itself, or from the next window, and undoes nothing that others have done since', async () => {
  const [one, other] = [await openDeviceWindow(desk, server.address), await openDeviceWindow(phone, server.address)]
  const { createFolder, addSessionsToFolder, addSessionToFolder, renameFolder } = one.useSessionFoldersStore.getState()
  const [work, ideas] = [createFolder('/u', 'Work'), createFolder('/u', 'Ideas')]
  await one.act(async () => {
    addSessionsToFolder('/u', work.id, ['s1', 's2', 's3'])
    await sending()
  })
  await other.act(() => other.reloadFoldersFromServer())
  // The real function is taken before the spy is set, or the replacement would call itself.
  const { fetch } = globalThis
  const refuseSaves = (refuse: () => Promise<Response>) =>
    vi.spyOn(globalThis, 'fetch').mockImplementation((address, init) => {
      // Saving alone is refused; reading goes through, so a window can fetch the server's state
      // while its own change is still waiting.
      return String(address).endsWith('/session-folders') && init?.method === 'POST' ? refuse() : fetch(address, init)
    })

  await other.act(async () => {
    const broken = refuseSaves(async () => {
      // Until it goes out again, somebody else has named a folder.
      const path = `${server.address}/api/session-folders`
      const { foldersMap } = (await (await fetch(path)).json()) as { foldersMap: Record<string, { name: string }[]> }
      const renamed = { '/u': foldersMap['/u']!.map((folder) => ({ ...folder, name: folder.name.replace('Ideas', 'Plans') })) }
      await fetch(path, { method: 'POST', body: JSON.stringify({ version: 1, foldersMap: renamed, updatedAt: Date.now() + 1 }) })
      // Fetch reports a broken connection as a TypeError, so the window has to take this for a
      // save that did not arrive.
      throw new TypeError('Failed to fetch')
    })
    other.useSessionFoldersStore.getState().addSessionToFolder('/u', ideas.id, 's1')
    await sending()
    broken.mockRestore()
    // Nothing is changed in this time: the waiting move of s1 has to go out by itself, and the new
    // name Plans has to survive it.
    await pause(600)
    await other.reloadFoldersFromServer()
  })
  await one.act(() => one.reloadFoldersFromServer())
  expect(folders(one).find(([scope]) => scope === '/u')).toEqual(['/u', 'Work s2 s3', 'Plans s1'])

  await other.act(async () => {
    // This time the server does answer, with a refusal that lasts until the window is no longer
    // used. The move of s2 is left for the next window of the same device.
    const full = refuseSaves(async () => new Response(null, { status: 507 }))
    other.useSessionFoldersStore.getState().addSessionToFolder('/u', ideas.id, 's2')
    await sending()
    await other.reloadFoldersFromServer()
    await pause(300)
    full.mockRestore()
  })
  await one.act(async () => {
    renameFolder('/u', work.id, 'Done')
    addSessionToFolder('/u', ideas.id, 's3')
    await sending()
  })
  const reopened = await openDeviceWindow(phone, server.address)
  await reopened.act(() => reopened.loadFoldersFromServer())
  // This window reads after the reopened one has loaded, because that one brings the move of s2.
  // s3 was on the server before, hence the order s1, s3, s2.
  await one.act(() => one.reloadFoldersFromServer())
  for (const window of [reopened, one]) {
    expect(folders(window).find(([scope]) => scope === '/u')).toEqual(['/u', 'Done', 'Plans s1 s3 s2'])
  }
})

test('a late answer of the server does not take back the name just given', async () => {
  const page = await openDeviceWindow(desk, server.address)
  const names = () =>
    page.useSessionFoldersStore
      .getState()
      .getFoldersForScope('/late')
      .map(({ name }) => name)
  await page.act(async () => {
    const folder = page.useSessionFoldersStore.getState().createFolder('/late', 'New folder')
    await sending()
    // From here on the server and the window agree on the old name, and the rename that follows
    // has not been sent yet.
    await page.reloadFoldersFromServer()
    page.useSessionFoldersStore.getState().renameFolder('/late', folder.id, 'Storage')

    const { fetch } = globalThis
    const slow = vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
      // The answer is fetched at once and handed over 600 ms later. It still carries the old name,
      // although it arrives after the rename and after the time in which changes are sent.
      const answer = await fetch(address, init)
      const isReading = String(address).endsWith('/session-folders') && init?.method !== 'POST'
      if (isReading) await pause(600)
      return answer
    })
    await page.reloadFoldersFromServer()
    slow.mockRestore()
  })
  expect(names()).toEqual(['Storage'])
})

test('the first folder of all keeps the name that it gets while it is being saved', async () => {
  // The shared server has folders already, and this is about the very first one.
  const empty = await openLonelyServer()
  const page = await openDeviceWindow(desk, empty.address)
  await page.act(async () => {
    await page.loadFoldersFromServer()
    const { createFolder, renameFolder, getFoldersForScope } = page.useSessionFoldersStore.getState()
    const folder = createFolder('/first', 'New folder')
    const { fetch } = globalThis
    await new Promise<void>((resolve) => {
      vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
        const isSaving = String(address).endsWith('/session-folders') && init?.method === 'POST'
        // The request is already made up with the old name when the folder is renamed, so what the
        // server stores is out of date at once.
        if (isSaving) renameFolder('/first', folder.id, 'Storage')
        const answer = await fetch(address, init)
        // The test goes on when the save has been answered; the reading below then meets the old
        // name or the new one, and the window must show the new one in either case.
        if (isSaving) resolve()
        return answer
      })
    })
    vi.mocked(globalThis.fetch).mockRestore()
    // The server tells its windows of every change.
    await page.reloadFoldersFromServer()
    expect(getFoldersForScope('/first')).toMatchObject([{ name: 'Storage' }])
  })
  await empty.close()
})

// One case has a folder on the server and the other none at all, so joining with a filled state
// and with an empty one are both tried.
test.for([{ known: ['Known'] }, { known: [] }])('folders that never reached a server with $known do so next time', async ({ known }) => {
  const own = await openLonelyServer()
  const offline = await openDeviceWindow(desk, 'http://127.0.0.1:9')
  await offline.act(async () => {
    offline.switchTo(own.address)
    // There is no pause between creating the folder and leaving, so the delayed save has no time
    // to go out.
    offline.useSessionFoldersStore.getState().createFolder('/q', 'Written on the way out')
    offline.switchTo(server.address)
  })
  // The unsent folder belongs to the server that was left and must not show up at this one.
  expect(folders(offline).flat().join()).not.toContain('way out')
  const writer = await openDeviceWindow(phone, own.address)
  await writer.act(async () => {
    for (const name of known) writer.useSessionFoldersStore.getState().createFolder('/q', name)
    await sending()
  })
  // It is the same device as before, so this window can find what the first one could not send.
  const back = await openDeviceWindow(desk, own.address)
  await back.act(async () => {
    await back.loadFoldersFromServer()
    await sending()
  })
  // A new browser has no copy of its own: whatever it shows has come from the server.
  const fresh = await openDeviceWindow(createTestBrowser(), own.address)
  await fresh.act(() => fresh.loadFoldersFromServer())
  expect(folders(fresh).flat().toSorted()).toEqual(['/q', ...known, 'Written on the way out'])
  await own.close()
})

test('a window that goes to another server takes no project along', async () => {
  const page = await openDeviceWindow(desk, server.address)
  const [here, there] = await Promise.all([server.makeFolder('here'), otherServer.makeFolder('there')])
  await page.act(() => page.synchronize())
  await page.act(() => page.addProject(here))
  const before = labels(page)
  await page.act(async () => {
    page.switchTo(otherServer.address)
    // This is checked right after the switch, before the new server has answered, when the old
    // list must be gone already.
    expect([labels(page), page.useProjectsStore.getState().hasServerSnapshot]).toEqual([[], false])
    // The project is added before the first answer and has to outlast it.
    await page.addProject(there)
    await page.synchronize()
  })
  // The array has to match in length too, so a project that was carried along from the first
  // server would fail here.
  expect(otherServer.settings.read().projects).toMatchObject([{ label: 'there' }])
  await page.act(() => page.switchTo(server.address))
  // The list is back without another synchronizing.
  expect(labels(page)).toEqual(before)
})
