/*
 * Turns the HTTP calls under /api/spaces into calls of the space keeper and its helpers, and
 * answers in the shapes of the contract. The order in which routes are entered matters: the
 * switch, the owners and the deleted spaces come before the check that refuses calls while spaces
 * are off. Calls about one space look it up in the book, and those about a place go through the
 * keeper's places. Setup commands and the tidying of a machine are started without waiting for
 * their end, so the answer to those calls doesn't tell how they went.
 */
import type { Context, Hono } from 'hono'
import { z } from 'zod'
import type { DeletedSpaces } from '../../src/contract/deleted-spaces'
import { spaceDirectory } from '../../src/contract/space-folders'
import {
  allowlistDomain,
  applyRequest,
  type CustomSpaceProvider,
  type ForgottenSpace,
  grantRequest,
  idleStop,
  newSpace,
  type NetworkJournal,
  type SetupOutput,
  type SpaceHomes,
  type SpaceLoss,
  type SpaceOwners,
  type SpacePlace,
  type SpaceRemoval,
  spaceRemovalRequest,
  type SpacesMachine,
} from '../../src/contract/spaces'
import { normalizePath } from '../../src/lib/paths'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { readProjects } from '../projects/known-projects'
import type { Room } from '../services'
import { registerComputedSetting } from '../settings/settings-answer'
import { SpaceChanges } from './changes/space-changes'
import { readCustomProviders } from './providers/custom-providers'
import { spacesOff } from './refusals'
import { SpaceError } from './space-error'
import { HomeFinder } from './space-homes'
import type { SpaceKeeper } from './space-keeper'
import { SpaceUpkeep } from './space-upkeep'

const path = '/api/spaces'

/** The isolated spaces. Until somebody has switched them on, all but that is refused. */
export const spacesRoom: Room<'spaces'> = ({ http }, services) => {
  const keeper = services.spaces
  const upkeep = new SpaceUpkeep(keeper)
  services.onClose(() => upkeep.close())
  const changes = new SpaceChanges(keeper)
  const homes = new HomeFinder(services.settings, keeper.book)
  // Not awaited: the routes below are entered at once, and calls can arrive before this has ended.
  void changes.takeUp()
  const { book } = keeper
  registerComputedSetting('isolatedSpacesEnabled', ({ spaces }) => spaces.isEnabled)

  const done = () => answerJson(null)
  // Goes through the book, so that handlers work with the id of a record there and not with
  // whatever the address says.
  const idOf = ({ req }: Context) => keeper.book.require(req.param('id') ?? '').id

  http.get(`${path}/status`, () => {
    const { isEnabled: enabled } = book.settings
    return answerJson({ enabled, spaces: book.spaces.map(({ state }) => ({ state })) })
  })
  http.put(`${path}/status`, async ({ req }) => {
    const { enabled } = await readBody(req.raw, z.object({ enabled: z.boolean() }))
    await book.changeSettings({ isEnabled: enabled })
    // Every window reads the settings anew.
    services.notices.publish('morvalen:settings-changed', { keys: ['isolatedSpacesEnabled'] })
    // Only now, so that nothing starts behind those that are stopped.
    const stillRunning = enabled ? [] : await keeper.stopAll()
    // Empty when spaces are switched on, as nothing is stopped then.
    return answerJson({ enabled, stillRunning })
  })
  http.get(`${path}/owners`, () => {
    // Filters and maps in one step: an empty array drops a space that has no project.
    const owners = keeper
      .list()
      .flatMap(({ id, name, projectDirectory, directory }) => (projectDirectory === null ? [] : { id, name, projectDirectory, directory }))
    return answerJson(owners satisfies SpaceOwners)
  })
  // Chats of deleted spaces stay in the archive, also when spaces are switched off.
  http.get(`${path}/deleted`, () => {
    // Keyed by the directory that the space had, so that a chat's own directory leads to the name
    // and project.
    const deleted = book.deleted.map(({ id, name, projectDirectory }) => [spaceDirectory(id), { name, projectDirectory }])
    return answerJson(Object.fromEntries(deleted) satisfies DeletedSpaces)
  })
  // Hono runs matching handlers in the order of their entry, so the routes above answer without
  // this check and those below stand behind it. A route that has to work while spaces are off must
  // be entered above.
  http.use(`${path}/*`, refuseWhileOff)
  http.use(path, refuseWhileOff)
  async function refuseWhileOff(_context: Context, next: () => Promise<void>): Promise<void> {
    // Read at each call, so switching spaces on or off counts from the next call on.
    if (!book.settings.isEnabled) throw spacesOff()
    await next()
  }

  http.get(path, () => answerJson(keeper.list()))
  http.post(path, async ({ req }) => answerJson(await keeper.create(await readBody(req.raw, newSpace))))
  http.get(`${path}/custom-providers`, async ({ req }) => {
    const projectDirectory = normalizePath(req.query('projectDirectory'))
    // Both paths are brought into one form first, so another spelling of a project's folder still
    // matches. Any other folder is refused before its configuration is read.
    if (!readProjects(services.settings).some((project) => normalizePath(project.path) === projectDirectory))
      throw new SpaceError('project_not_registered', 'This folder is not one of your projects.')
    const providers = await readCustomProviders(projectDirectory)
    // `key` holds the plain key and `entry` may contain it too, so both are taken off. The window
    // learns from `hasKey` whether there is one.
    return answerJson(providers.map(({ entry: _entry, key: _key, ...provider }) => provider) satisfies CustomSpaceProvider[])
  })
  http.get(`${path}/machine`, () => answerJson({ machine: book.settings.machine } satisfies SpacesMachine))
  http.put(`${path}/machine`, async ({ req }) => {
    const { machine } = await readBody(req.raw, z.object({ machine: z.string() }))
    const place = await keeper.changeMachine(machine)
    // Not awaited, so the answer doesn't depend on how long the tidying takes.
    if (place) void upkeep.tidyUp(place)
    return answerJson({ machine: book.settings.machine } satisfies SpacesMachine)
  })
  // "docker" is this machine. "machine" is found only while the settings name another one;
  // otherwise this throws place_not_found.
  const placeOf = ({ req }: Context) => keeper.places.require(req.param('placeId') ?? '')
  const imageOf = (context: Context) => placeOf(context).image
  // Also the answer after an image was begun or removed, so the window gets the new state without
  // a second call.
  const readDisk = async (context: Context) => answerJson(await imageOf(context).readDisk(book.folder))
  http.get(`${path}/places/:placeId`, async (context) => answerJson((await placeOf(context).describe()) satisfies SpacePlace))
  http.get(`${path}/places/:placeId/disk`, readDisk)
  http.post(`${path}/places/:placeId/image`, async (context) => {
    // The window asks again how far it is.
    await imageOf(context).begin()
    return readDisk(context)
  })
  http.post(`${path}/places/:placeId/clean-up`, async (context) => {
    await imageOf(context).remove()
    return readDisk(context)
  })
  http.get(`${path}/places/:placeId/forgotten`, async (context) =>
    answerJson((await keeper.forgotten.list(placeOf(context))) satisfies ForgottenSpace[]),
  )
  http.delete(`${path}/places/:placeId/forgotten/:id`, (context) =>
    keeper.forgotten.remove(placeOf(context), context.req.param('id')).then(done),
  )
  http.get(`${path}/idle-stop`, () => answerJson(book.settings.idleStop))
  http.put(`${path}/idle-stop`, async ({ req }) => {
    await book.changeSettings({ idleStop: await readBody(req.raw, idleStop) })
    return answerJson(book.settings.idleStop)
  })

  // Each name is the last part of an address, so an entry added here becomes a POST route by the
  // loop below. The answer is sent when the action has ended, not when it has begun.
  const actions = {
    start: (id: string) => keeper.start(id),
    stop: (id: string) => keeper.stopForUser(id),
    restart: (id: string) => keeper.restart(id),
    'restart-opencode': (id: string) => keeper.restartAgent(id),
  }
  for (const [name, act] of Object.entries(actions)) http.post(`${path}/:id/${name}`, async (context) => act(idOf(context)).then(done))

  http.delete(`${path}/:id`, async (context) => {
    // Arguments are evaluated from left to right: the space is looked up before the body is read.
    const archived = await keeper.remove(idOf(context), await readBody(context.req.raw, spaceRemovalRequest))
    return answerJson({ chats: { archived }, failures: [] } satisfies SpaceRemoval)
  })

  enterSetupCalls(http, keeper, idOf)

  http.post(`${path}/:id/grants`, async (context) => {
    const { variable: _variable, ...grant } = await keeper.giveKey(idOf(context), await readBody(context.req.raw, grantRequest))
    return answerJson(grant)
  })
  http.post(`${path}/:id/domains`, async (context) => {
    // Parsed here and not by readBody, so that broken JSON, which becomes null, and an unfit
    // domain end in the same domain_invalid error.
    const { success, data } = z.object({ domain: allowlistDomain }).safeParse(await context.req.json().catch(() => null))
    if (!success) throw new SpaceError('domain_invalid', 'This is no domain that can be allowed.')
    const id = idOf(context)
    // Called for its check alone, as the result is dropped. When it throws, the domain is not
    // opened.
    keeper.running.require(id)
    return keeper.domains.open(id, data.domain).then(done)
  })
  http.post(`${path}/:id/domains/decline`, async (context) => {
    const { domain } = await readBody(context.req.raw, z.object({ domain: z.string() }))
    return keeper.domains.decline(idOf(context), domain).then(done)
  })
  http.get(`${path}/:id/network-journal`, (context) => {
    // The journal belongs to the gatekeeper of the running space and is not kept in the book.
    return answerJson(keeper.running.require(idOf(context)).gatekeeper.journal satisfies NetworkJournal)
  })

  http.delete(`${path}/:id/interruption`, async (context) => {
    const id = idOf(context)
    // Only an interruption that was "undone" can be dismissed. Any other stays, and the call still
    // succeeds, so repeating it does no harm.
    if (book.find(id)?.interruption === 'undone') await book.changeAndTell(id, { interruption: null })
    return done()
  })
  http.get(`${path}/:id/homes`, async (context) => {
    return answerJson((await homes.list(idOf(context))).map(({ projectDirectory }) => projectDirectory) satisfies SpaceHomes)
  })
  http.put(`${path}/:id/homes`, async (context) => {
    const { projectDirectory } = await readBody(context.req.raw, z.object({ projectDirectory: z.string() }))
    // The id is looked up once more inside the callback, because the space may have changed while
    // this waited for its turn.
    return keeper.inTurn(idOf(context), () => homes.choose(idOf(context), projectDirectory)).then(done)
  })
  http.get(`${path}/:id/changes`, async (context) => answerJson((await keeper.losses.describe(idOf(context))) satisfies SpaceLoss))
  http.get(`${path}/:id/apply`, async (context) => answerJson(await changes.preview(idOf(context))))
  http.post(`${path}/:id/apply`, async (context) =>
    answerJson(await changes.apply(idOf(context), await readBody(context.req.raw, applyRequest))),
  )
  http.delete(`${path}/:id/apply`, async (context) => answerJson(await changes.takeBack(idOf(context))))
}

/**
 * Reading and starting the setup commands share one address. A start is answered as soon as the
 * commands have been handed over; their output is kept in the space's record, where the GET reads
 * it.
 */
function enterSetupCalls(http: Hono, keeper: SpaceKeeper, idOf: (context: Context) => string): void {
  http.get(`${path}/:id/setup`, (context) => {
    const { setup, setupOutput: output } = keeper.book.require(idOf(context))
    return answerJson({ setup, output } satisfies SetupOutput)
  })
  http.post(`${path}/:id/setup`, async (context) => {
    const id = idOf(context)
    // At least one command, and none of them empty.
    const { commands } = await readBody(context.req.raw, z.object({ commands: z.array(z.string().min(1)).min(1) }))
    // Both checks come before the run, so that the caller gets a refusal as the answer. Once the
    // run has begun, its failure reaches only the log.
    keeper.running.require(id)
    keeper.setup.refuseWhileRunning(id)
    // The window follows them by events.
    void keeper.setup
      .run(id, commands)
      .catch((error: unknown) => keeper.needs.log.warn('spaces', 'The setup commands could not be run', error))
    return answerJson(null)
  })
}
