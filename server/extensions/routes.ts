/*
 * Serves the routes by which extensions are installed, changed and removed, and by which running
 * ones reach storage, a model, files, the network and their own service. Two rooms register here
 * and share one desk of objects for the same `Services`, opened through one common function. Most
 * handlers follow one path: open the desk, find the extension by its id, then hand the work to the
 * object in charge. A change to an installed extension goes the other way, through one listener
 * that brings its service, its tools, the browser choice and the windows up to date.
 */
import { z } from 'zod'
import {
  approvalRequest,
  type Capability,
  enabledRequest,
  extensionCallbackPath,
  extensionLimits,
  farRequest,
  fileRequest,
  installRequest,
  integrationClient,
  integrationSettings,
  integrationToken,
  isGuestActive,
  preferredGenerateRequest,
  socketRequest,
  storageRequest,
} from '../../src/contract/extensions'
import { surfaceSocketPath } from '../../src/contract/guest-surface'
import { generateWithSmallModel } from '../config/models/small-model'
import { readSource } from '../config/skills/skill-repository'
import { answerJson } from '../http/answer-json'
import { readBody, readBytes } from '../http/body'
import { requestDirectory } from '../http/directory'
import { fileCall } from '../files/file-failures'
import { readPath } from '../files/paths'
import type { Room, Services } from '../services'
import { openWhenAsked } from '../storage/json-file'
import { leaveBrowserOf, provideBrowser } from './browser-provider'
import { findUpdates, updateExtension } from './find-updates'
import { GuestScreens } from './guest-screens'
import { type Extension, InstalledExtensions } from './installed'
import { Integrations } from './integration'
import { KeptValues } from './kept-values'
import { enterPackageFiles } from './package-files'
import { installRefusal, readSourcePath, readSourceRepository, unpack } from './package-source'
import { ProjectFiles } from './project-files'
import { RunningServices } from './running-services'
import { ExtensionTools, extensionToolsPath } from './tools'

const path = '/api/guests'

/**
 * Opened together, because the parts refer to each other: `tools` and `screens` hold the very
 * `extensions` and `running` that the handlers use, so a service stopped in a handler is stopped
 * for them too.
 */
type Desk = {
  extensions: InstalledExtensions
  tools: ExtensionTools
  running: RunningServices
  screens: GuestScreens
  values: KeptValues
  integrations: Integrations
  files: ProjectFiles
}
/**
 * Keeps the function that opens a desk, not the desk itself, so that a room can register before
 * anything has been read. The keys are weak: an entry doesn't keep its `Services` alive.
 */
const desks = new WeakMap<Services, () => Promise<Desk>>()

/** Both rooms below work with the same extensions. */
function deskOf(services: Services): () => Promise<Desk> {
  // Nothing is awaited between looking and setting, so two rooms that register one after the other
  // can't end up with a desk each.
  const known = desks.get(services) ?? openWhenAsked(() => openDesk(services))
  desks.set(services, known)
  return known
}

async function openDesk(services: Services): Promise<Desk> {
  const { environment, log, notices } = services
  // Has to be finished before the tools are made: their constructor goes through the installed
  // extensions at once.
  const extensions = await InstalledExtensions.open(environment, log)
  const running = new RunningServices(log)
  const tools = new ExtensionTools(services, extensions, running)
  const screens = new GuestScreens(extensions, running, log)
  services.onClose(() => {
    screens.close()
    running.stopAll()
  })
  extensions.onChange((id) => {
    const guest = extensions.get(id)?.guest
    // The service may go on only while its extension is active, still has the right `service` and
    // has the same files. Started from key "a", it survives a change that leaves "a" in place, but
    // not an update to "b"; the next request then starts the new one. Null matches no key and so
    // stops whatever runs.
    running.stopUnless(id, guest && isGuestActive(guest) && guest.granted.includes('service') ? guest.filesKey : null)
    tools.offer(id)
    // Not awaited: the notice below goes out whether or not the browser choice has been changed by
    // then.
    leaveBrowserOf(id, services, extensions).catch((error: unknown) =>
      log.warn('extensions', 'The choice of a browser could not be changed', error),
    )
    notices.publish('morvalen:extensions-changed', {})
  })
  return {
    extensions,
    tools,
    running,
    screens,
    values: new KeptValues(),
    integrations: new Integrations(),
    files: new ProjectFiles(services),
  }
}

/** What the frames of extensions load, what the agent asks them, and where services lead browsers back: none of these is a user. */
export const extensionFilesRoom: Room = (routes, services) => {
  const open = deskOf(services)
  enterPackageFiles(routes, async () => (await open()).extensions)
  routes.http.get(extensionCallbackPath, async ({ req }) => (await open()).integrations.signIns.finish(req.raw))
  // Takes every method, since `answer` itself turns away what isn't a POST, and does so only after
  // it has checked the authorization.
  routes.http.all(`${extensionToolsPath}:id`, async ({ req }) => (await open()).tools.answer(req.param('id'), req.raw))
}

export const extensionsRoom: Room = ({ http, socket }, services) => {
  const open = deskOf(services)
  provideBrowser(services, open)
  // The agent may use their tools before any window is open.
  open().catch((error: unknown) => services.log.warn('extensions', 'The extensions could not be read', error))

  http.get(path, async () => answerJson((await open()).extensions.list()))

  http.post(
    path,
    fileCall(async ({ req }) => {
      // With both a url and a path, the url wins. The `!` on the folder further down holds only as
      // long as `installRequest` turns down a body that has neither.
      const { url, path: folder, replace = false } = await readBody(req.raw, installRequest)
      const { extensions } = await open()
      if (url !== undefined) {
        const address = readWebSource(url)
        // What `readSource` made of the typed text is both fetched here and kept as the source of
        // the extension. The fetch gets the signal of the request, so it can end when the caller
        // goes away.
        const files = await readSourceRepository(address, req.raw.signal)
        return answerInstalled(await extensions.install(files, { kind: 'git', url: address }, { replace }))
      }
      const place = readFolder(folder!)
      const { files, isArchive } = await readSourcePath(place)
      return answerInstalled(await extensions.install(files, { kind: 'path', path: place }, { replace, isArchive }))
    }),
  )

  // The body is the archive itself, which leaves only the query for `replace`. Just the exact text
  // "true" counts: `?replace=1` replaces nothing.
  http.post(`${path}/upload`, async ({ req }) => {
    const files = await unpack(await readBytes(req.raw, extensionLimits.packageBytes))
    return answerInstalled(
      await (await open()).extensions.install(files, { kind: 'upload' }, { replace: req.query('replace') === 'true', isArchive: true }),
    )
  })

  http.post(`${path}/updates/check`, async ({ req }) => {
    const { force } = await readBody(req.raw, z.object({ force: z.boolean() }))
    return answerJson({ updates: await findUpdates((await open()).extensions, force, req.raw.signal) })
  })

  http.post(
    `${path}/:id/update`,
    fileCall(async ({ req }) => {
      return answerJson((await updateExtension((await open()).extensions, req.param('id')!, req.raw.signal)).extension.guest)
    }),
  )

  http.delete(`${path}/:id`, async ({ req }) => {
    const { extensions, running, values, integrations } = await open()
    // Looked up before the removal, because the data folder is needed after it: stored values and
    // accounts are kept under that folder, not under the id.
    const extension = extensions.get(req.param('id'))
    // The program goes before its files do.
    running.stop(req.param('id'))
    await extensions.remove(req.param('id'))
    if (extension) values.forget(extension.dataFolder)
    if (extension) integrations.forget(extension.dataFolder)
    return new Response(null, { status: 204 })
  })

  http.put(`${path}/:id/enabled`, async ({ req }) => {
    await (await open()).extensions.setEnabled(req.param('id'), (await readBody(req.raw, enabledRequest)).enabled)
    return new Response(null, { status: 204 })
  })

  http.put(`${path}/:id/service/sockets/:socket`, async ({ req }) => {
    const { extensions, running } = await open()
    await extensions.setSocket(req.param('id'), req.param('socket'), (await readBody(req.raw, socketRequest)).path)
    // A service learns its sockets from its environment when it starts, so a running one would
    // keep the old path. It is stopped after the new path has been saved: the other way round, a
    // request in between could start it with the old one.
    running.stop(req.param('id'))
    return new Response(null, { status: 204 })
  })

  http.put(`${path}/:id/capabilities`, async ({ req }) => {
    const { granted, askKey } = await readBody(req.raw, approvalRequest)
    await (await open()).extensions.approve(req.param('id'), granted, askKey)
    return new Response(null, { status: 204 })
  })

  // ---- what running extensions ask for. The application checks their rights as well; here is where they count.

  /** A call of an extension that may run and has this right. */
  function answer<Schema extends z.ZodType>(
    call: string,
    right: Capability | undefined,
    schema: Schema,
    run: (extension: Extension, body: z.output<Schema>, request: Request, desk: Desk) => Promise<object>,
  ): void {
    // The call "service/request" becomes `POST /api/guests/:id/service/request`. A failed
    // `require` or an invalid body means that `run` is never reached.
    http.post(
      `${path}/:id/${call}`,
      fileCall(async ({ req }) => {
        const [desk, body] = [await open(), await readBody(req.raw, schema)]
        // Only now: a body may take its time, and the extension may lose its rights meanwhile.
        return answerJson(await run(desk.extensions.require(req.param('id')!, right), body, req.raw, desk))
      }),
    )
  }

  answer('storage', undefined, storageRequest, (extension, body, _request, { values }) => values.run(extension.dataFolder, body))
  // `maxOutputTokens` is taken out of the body here and goes on only as a sentence in the system
  // prompt.
  answer('generate', 'model', preferredGenerateRequest, (_extension, { system, maxOutputTokens, ...body }, request) => {
    // OpenCode takes no limit.
    const limit = maxOutputTokens && `Answer with at most ${maxOutputTokens} tokens.`
    // With the system text "Be kind." and a limit of 200, the prompt is "Be kind.", an empty line
    // and "Answer with at most 200 tokens." Whichever of the two is missing leaves no empty lines
    // behind.
    return generateWithSmallModel(
      services,
      { ...body, system: [system, limit].filter(Boolean).join('\n\n') },
      requestDirectory(request),
      request.signal,
    )
  })
  answer('files', undefined, fileRequest, (extension, body, request, { files }) => files.run(extension, body, requestDirectory(request)))
  answer('request', 'network', farRequest, (extension, body, { signal }, { integrations }) => integrations.request(extension, body, signal))
  // Starts the service when it isn't running, so the first call may also have to wait for the
  // start.
  answer('service/request', 'service', farRequest, (extension, body, { signal }, { running }) => running.request(extension, body, signal))
  socket(surfaceSocketPath(':id'), (opened, { url }) => {
    // The id is cut out of the address by hand: "/api/guests" has 11 characters, so
    // "/api/guests/notes/x" is cut at 12 to "notes/x", and its first part is "notes". This needs
    // `surfaceSocketPath` to begin with the same `path`.
    const id = url.pathname.slice(path.length + 1).split('/')[0]!
    void open().then(({ screens }) => screens.show(id, opened))
  })
  // Asking starts nothing: a service that nobody has used yet is reported as "stopped".
  http.get(`${path}/:id/service/status`, async ({ req }) => {
    const { extensions, running } = await open()
    return answerJson({ status: running.status(extensions.require(req.param('id'))) })
  })

  // ---- the user's account at the service that an extension works with

  const integration = `${path}/:id/integration`
  // Shared by the routes that touch an account. They ask for the right `network`, the same one
  // that a far request of the extension needs.
  const find = async (id: string) => {
    const { extensions, integrations } = await open()
    return { extension: extensions.require(id, 'network'), integrations }
  }
  http.get(integration, async ({ req }) => {
    const { extension, integrations } = await find(req.param('id'))
    return answerJson(await integrations.status(extension))
  })
  http.put(`${integration}/token`, async ({ req }) => {
    const { extension, integrations } = await find(req.param('id'))
    const { token, username } = await readBody(req.raw, integrationToken)
    return answerJson(await integrations.connect(extension, token, username, req.raw.signal))
  })
  http.put(`${integration}/client`, async ({ req }) => {
    const { extension, integrations } = await find(req.param('id'))
    const { clientId, clientSecret } = await readBody(req.raw, integrationClient)
    return answerJson(await integrations.saveClient(extension, clientId, clientSecret))
  })
  http.post(`${integration}/authorize`, async ({ req }) => {
    const [id, { origin }] = [req.param('id'), await readBody(req.raw, z.object({ origin: z.string() }))]
    const { extensions, integrations } = await open()
    // Handed over as a function as well as called at once: a sign-in takes a while, and the
    // extension may be gone or have lost its right by the time it is finished.
    const findAgain = () => extensions.require(id, 'network')
    return answerJson(await integrations.beginSignIn(findAgain(), origin, findAgain))
  })
  http.post(`${integration}/complete`, async ({ req }) => {
    const { flowId } = await readBody(req.raw, z.object({ flowId: z.string() }))
    // The other end of the callback route in `extensionFilesRoom`: the browser comes back there,
    // and the window fetches the outcome here by the `flowId`. Both must reach the same `signIns`,
    // which is why the rooms share a desk.
    return answerJson((await open()).integrations.signIns.resultOf(flowId))
  })
  http.put(`${integration}/settings`, async ({ req }) => {
    const { extension, integrations } = await find(req.param('id'))
    return answerJson(await integrations.saveSettings(extension, (await readBody(req.raw, integrationSettings)).settings))
  })
  http.delete(integration, async ({ req }) => {
    const { extension, integrations } = await find(req.param('id'))
    return answerJson(await integrations.disconnect(extension))
  })
}

/**
 * 201 for an extension that wasn't there before, 200 for one that has been replaced.
 */
function answerInstalled({ extension, isNew }: { extension: Extension; isNew: boolean }): Response {
  return Response.json(extension.guest, { status: isNew ? 201 : 200, headers: { 'cache-control': 'no-store' } })
}

/**
 * Lets through https, ssh and the short form "git@host:owner/name", which needs a dot or an @
 * before its colon. "C:\tools" has neither there and is refused, as are "/home/me" and plain http.
 */
function readWebSource(typed: string): string {
  // Whoever means a folder of this machine gives a path.
  if (!/^(https:\/\/|ssh:\/\/|[\w.-]*[.@][\w.-]*:)/i.test(typed.trim())) throw installRefusal('invalid-url')
  // Whatever `readSource` throws is replaced, so that callers meet a refusal of the installation
  // with a code they know.
  try {
    return readSource(typed)
  } catch {
    throw installRefusal('invalid-url')
  }
}

function readFolder(typed: string): string {
  try {
    return readPath(typed.trim())
  } catch {
    throw installRefusal('invalid-path')
  }
}
