/*
 * Checks what an extension declares about itself and derives from it the files it needs, the
 * rights it asks for and the description that the application gets. Checking has two stages:
 * strict shapes fill in the defaults, then `findFault` looks at how the contributions depend on
 * one another. `readAsk` gathers the rights in one place. `keyOfAsk` hashes them and `covers`
 * compares them with an earlier approval, so a new kind of right has to pass through all three.
 * Nothing here touches the disk or keeps state.
 */
import { createHash } from 'node:crypto'
import { z } from 'zod'
import {
  capability,
  extensionAction,
  type ExtensionAsk,
  extensionCommand,
  extensionId,
  extensionIntegration,
  extensionName,
  extensionTool,
  fileEditor,
  type Guest,
  packagePath,
  panelPlace,
  shortLabel,
  webOrigin,
} from '../../src/contract/extensions'

// What the author of an extension writes down about it: docs/extensions.md describes each field.

const version = z.string().regex(/^\d+\.\d+\.\d+(-[\w.-]+)?$/, 'A version has three numbers, such as "1.0.0".')
/** Of the user's disk, in full or below the home folder. */
const folder = z
  .string()
  .max(500)
  .regex(/^(~?\/|[a-z]:[\\/])[^\0\n]*$/i)

/**
 * Full, below the home folder with "~/", or a named pipe of Windows. Unlike for `folder`,
 * something has to follow the prefix: "/" alone is a folder but no socket.
 */
const socketPath = z
  .string()
  .max(500)
  .regex(/^(~?\/|\\\\\.\\pipe\\)[^\0\n]+$/, 'Name a socket in full, such as "/var/run/docker.sock".')

/**
 * Strict objects turn a misspelled field into an error, where it would otherwise be dropped
 * without a word. Lists default to empty, so the code below asks for `length` or `some` without a
 * check first. Single parts such as `panel` stay undefined when they are left out, and that
 * absence is what `findFault` tests.
 */
const contributions = z.strictObject({
  panel: panelPlace.extend({ entry: packagePath }).strict().optional(),
  background: z.strictObject({ entry: packagePath }).optional(),
  page: z.strictObject({ entry: packagePath }).optional(),
  attach: z.strictObject({ entry: packagePath.optional(), mode: z.enum(['dialog', 'panel']) }).optional(),
  statusSection: z
    .union([
      z.literal(true),
      z.strictObject({
        entry: packagePath,
        title: shortLabel.optional(),
        height: z.number().int().min(40).max(480).optional(),
        defaultExpanded: z.boolean().optional(),
        requiresProject: z.boolean().optional(),
      }),
    ])
    .optional(),
  fileEditors: z.array(fileEditor.strict()).max(20).default([]),
  commands: z.array(extensionCommand.strict()).max(50).default([]),
  actions: z.array(extensionAction.strict()).max(50).default([]),
  tools: z.array(extensionTool.strict()).max(50).default([]),
  capabilities: z.array(capability).default([]),
  filesystem: z.array(folder).max(20).default([]),
  origins: z.array(webOrigin).max(50).default([]),
  integration: extensionIntegration.strict().optional(),
  service: z
    .strictObject({
      command: z.array(z.string().min(1).max(1_000)).min(1).max(50),
      /** It shows a screen. */
      surface: z.boolean().default(false),
      /** "browser": it does what agents ask for in web pages. */
      provides: z.array(z.enum(['browser'])).default([]),
      /** Of other programs, each with the places where it may be. */
      sockets: z
        .array(z.strictObject({ id: extensionId, candidates: z.array(socketPath).min(1).max(20) }))
        .max(10)
        .default([]),
    })
    .optional(),
})
/**
 * The type after parsing: the lists with defaults are always there, even if the manifest left them
 * out.
 */
type Contributions = z.infer<typeof contributions>

/**
 * A missing `contributes` is filled by parsing an empty object, because zod 4 hands out a default
 * as it is, without running the schema on it. With a plain `{}` the nested lists would be
 * undefined and `findFault` would throw on them.
 */
const readable = z.strictObject({
  $schema: z.string().optional(),
  id: extensionId,
  name: extensionName,
  version: version.optional(),
  description: z.string().trim().max(300).optional(),
  icon: packagePath.optional(),
  /** The lowest version of Morvalen that it works with. */
  hostVersion: version.optional(),
  contributes: contributions.default(() => contributions.parse({})),
})

/**
 * Reports at most one fault for each parse, at a path below `contributes`, so a manifest with
 * several shows the next one after the first is mended.
 */
export const manifestSchema = readable.superRefine(({ contributes }, context) => {
  const fault = findFault(contributes)
  if (fault) context.addIssue({ code: 'custom', path: ['contributes', fault.path], message: fault.message })
})
export type Manifest = z.infer<typeof manifestSchema>

/** Parts of it that nothing could show or answer. The first one is told. */
function findFault(contributes: Contributions): { path: string; message: string } | null {
  const { panel, background, page, attach, statusSection, actions, commands, tools, service, capabilities, origins, filesystem } =
    contributes
  if (statusSection === true && !panel) {
    return {
      path: 'statusSection',
      message: 'contributes.statusSection: true shows panel.entry. Without a panel, name a page: {"entry": "status.html"}.',
    }
  }
  // Collects everything that needs a panel. An `attach` with its own entry in mode "dialog" does
  // without one. Actions and commands can be answered by a background instead, except for actions
  // with mode "open". So with a background, one action of mode "open" and one command, only the
  // action is listed.
  if (!panel) {
    const needing = [
      page && 'page',
      attach && (!attach.entry || attach.mode === 'panel') && 'attach',
      actions.some(({ mode }) => mode === 'open') && 'actions with mode "open"',
      !background && actions.length > 0 && 'actions',
      !background && commands.length > 0 && 'commands',
    ].filter(Boolean)
    if (needing.length > 0) {
      const remedy = background ? 'panel.entry' : 'panel.entry or background.entry'
      return { path: 'panel', message: `${needing.join(', ')} needs ${remedy}.` }
    }
  }
  if (tools.length > 0 && !service) return { path: 'tools', message: "Tools are answered by the extension's service, and it has none." }
  if (contributes.integration?.auth === 'oauth' && !contributes.integration.oauth) {
    return { path: 'integration', message: 'With auth "oauth" it needs oauth.authorizeUrl and oauth.tokenUrl.' }
  }
  // What is contributed has to be matched by a right. An integration needs "network", and an
  // action whose payload includes "messages" needs "conversation". Only the first gap is named, in
  // this order.
  const unasked = [
    service && !capabilities.includes('service') && 'service',
    origins.length > 0 && !capabilities.includes('origins') && 'origins',
    filesystem.length > 0 && !capabilities.includes('filesystem') && 'filesystem',
    contributes.integration && !capabilities.includes('network') && 'network',
    actions.some(({ payload }) => payload?.includes('messages')) && !capabilities.includes('conversation') && 'conversation',
  ].filter(Boolean)
  if (unasked.length > 0) return { path: 'capabilities', message: `The right "${unasked[0]}" has to be among them.` }
  // The opposite direction: a right without an object would ask the user to approve something
  // unspecified. Capabilities with "origins" and an empty `origins` list end here, while rights
  // that need no further detail, such as "files", aren't looked at.
  const empty = [
    capabilities.includes('service') && !service && 'service',
    capabilities.includes('origins') && origins.length === 0 && 'origins',
    capabilities.includes('filesystem') && filesystem.length === 0 && 'filesystem',
    capabilities.includes('network') && !contributes.integration && 'integration',
  ].filter(Boolean)
  return empty.length > 0
    ? { path: 'capabilities', message: `A right is asked for, but contributes.${empty[0]} doesn't say for what.` }
    : null
}

/** Every file that has to be there. */
export function namedFiles({ icon, contributes }: Manifest): string[] {
  const { panel, background, page, attach, statusSection, fileEditors } = contributes
  // `true` names no file of its own: it shows the panel's entry, which is in the list already.
  const status = typeof statusSection === 'object' ? statusSection.entry : undefined
  const entries = [icon, panel?.entry, background?.entry, page?.entry, attach?.entry, status, ...fileEditors.map(({ entry }) => entry)]
  return entries.filter((entry) => entry !== undefined)
}

export function readAsk({ contributes }: Manifest): ExtensionAsk {
  const { capabilities, filesystem, origins, integration, service } = contributes
  const signIn = integration?.oauth ? [integration.oauth.authorizeUrl, integration.oauth.tokenUrl] : []
  // Only origins count, so two addresses on one host give one entry. The origin of the API is left
  // out, as `apiOrigin` carries it.
  const signInOrigins = [...new Set(signIn.map((address) => new URL(address).origin))].filter((origin) => origin !== integration?.apiOrigin)
  return { capabilities, filesystem, origins, apiOrigin: integration?.apiOrigin ?? null, signInOrigins, ...describeService(service) }
}

function describeService(service: Contributions['service']): Pick<ExtensionAsk, 'command' | 'sockets'> {
  // The ids of the sockets are dropped and all candidates put in one list: approval is about
  // places, so another candidate needs a new one.
  return { command: service?.command ?? [], sockets: service?.sockets.flatMap(({ candidates }) => candidates) ?? [] }
}

/** Whether somebody who approved `approved` has approved all of `ask`, by value and not only by name. */
export function covers(approved: ExtensionAsk, ask: ExtensionAsk): boolean {
  const isWithin = (asked: readonly string[], held: readonly string[]) => asked.every((one) => held.includes(one))
  // An empty list lies within every other, so asking for less than before is covered. The command
  // is compared whole and in order, because one other argument can start something else: ["node",
  // "a.js"] doesn't cover ["node", "b.js"].
  return (
    isWithin(ask.capabilities, approved.capabilities) &&
    isWithin(ask.filesystem, approved.filesystem) &&
    isWithin(ask.origins, approved.origins) &&
    isWithin(ask.signInOrigins, approved.signInOrigins) &&
    isWithin(ask.sockets, approved.sockets) &&
    (ask.apiOrigin === null || ask.apiOrigin === approved.apiOrigin) &&
    (ask.command.length === 0 || JSON.stringify(ask.command) === JSON.stringify(approved.command))
  )
}

/**
 * Changes with the id, the version or any part of the ask, so a new version gets a new key even
 * when its rights are the same. The order within lists counts, too. An absent version becomes null
 * in the array. 22 characters of base64url hold 132 bits of the hash.
 */
export function keyOfAsk(manifest: Manifest): string {
  return createHash('sha256')
    .update(JSON.stringify([manifest.id, manifest.version, readAsk(manifest)]))
    .digest('base64url')
    .slice(0, 22)
}

/** What the application learns of a manifest. */
export function describeManifest(
  manifest: Manifest,
): Omit<Guest, 'source' | 'enabled' | 'isBlocked' | 'filesKey' | 'storageId' | 'granted' | 'waiting' | 'socketBindings'> {
  const { id, name, version: written, description, icon, contributes } = manifest
  const { panel, background, page, attach, statusSection, fileEditors, commands, actions, tools, integration, service } = contributes
  // Only the object form has a title, a height and the like. For `true` these stay undefined and
  // the entry below comes from the panel.
  const status = typeof statusSection === 'object' ? statusSection : undefined
  return {
    id,
    name,
    version: written,
    description,
    icon,
    ask: readAsk(manifest),
    askKey: keyOfAsk(manifest),
    entry: panel?.entry,
    panel: panel && { dock: panel.dock, size: panel.size },
    backgroundEntry: background?.entry,
    pageEntry: page?.entry,
    attachEntry: attach?.entry,
    attach: attach && { mode: attach.mode },
    statusEntry: statusSection === true ? panel?.entry : status?.entry,
    statusTitle: status?.title,
    statusHeight: status?.height,
    statusDefaultExpanded: status?.defaultExpanded,
    statusRequiresProject: status?.requiresProject,
    fileEditors,
    commands,
    actions,
    tools: tools.map((tool) => ({ name: tool.name, title: tool.title })),
    integration,
    surface: service?.surface ?? false,
    providesBrowser: service?.provides.includes('browser') ?? false,
  }
}
