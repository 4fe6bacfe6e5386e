/*
 * Answers the HTTP calls that read, create, change, rename and delete agents in OpenCode's
 * configuration. Reading calls resolve a target from the request and collect the definitions at
 * its places, asking the running OpenCode where the files don't tell enough. Changing calls pass a
 * callback to one helper, which looks up the definitions of the name and runs the change within
 * answerChange. In a list of definitions the first one has the last word, so merging walks the
 * list backwards. Nothing is remembered here between calls.
 */
import type { AgentInfo, ModelRef } from '@opencode/client'
import type { Context } from 'hono'
import { isDeepStrictEqual } from 'node:util'
import {
  type AgentConfig,
  agentConfig,
  type AgentConfigAnswer,
  agentFieldNames,
  type AgentOriginAnswer,
  agentPatch,
  type AgentPermissionRule,
  type AgentPermissionsAnswer,
  agentRemoval,
  type DisabledAgentsAnswer,
  newAgent,
  permissionRule,
} from '../../../src/contract/config'
import { isRecord } from '../../../src/lib/is-record'
import { fileCall } from '../../files/file-failures'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import type { Room } from '../../services'
import { recordAt, type Values, withValue } from '../editing/differences'
import { documentFor, editDocument, readDocuments } from '../editing/documents'
import { readWellFormed } from '../editing/well-formed'
import { formatModel } from '../models/model-text'
import { checkName } from '../names'
import { type ConfigTarget, placeFor, readTarget, userPlace } from '../places'
import { answerChange, type Written } from '../take-effect'
import { forgetDefaultAgent, renameAgentMentions } from './agent-mentions'
import { forgetChosenAgent, renameChosen } from './chosen-names'
import {
  addDefinition,
  agentKind as kind,
  builtInAgents,
  type Definition,
  editDefinition,
  findDefinitions,
  findOriginal,
  findSwitchOff,
  listDefinitions,
  removeDefinition,
  renameDefinition,
  toChanges,
} from './definitions'

export const agentsRoom: Room = ({ http }, services) => {
  const { openCode, workspace } = services
  const path = '/api/config/agents/:name'
  const readName = (context: Context) => checkName(context.req.param('name') ?? '')

  http.get(
    path,
    fileCall(async (context) => {
      const { places } = await readTarget(context.req.raw, workspace)
      return answerJson(describeOrigin(await findDefinitions(kind, places, readName(context)), readName(context)))
    }),
  )

  http.get(
    `${path}/config`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const name = readName(context)
      const definitions = await findDefinitions(kind, target.places, name)
      const [definition] = definitions
      // What is written about a built-in agent says only how it differs.
      const isWhole = definition && !builtInAgents.has(name)
      // Without a definition, or for a built-in agent, the config comes from OpenCode's own list,
      // and a name missing there ends in a 404.
      const config = isWhole ? readConfig(joinFields(definitions)) : await readPresent(openCode, target, name)
      // A built-in agent with an override has a scope here although its config was read from
      // OpenCode. Null means that no definition was found.
      return answerJson({ scope: definition?.scope ?? null, config } satisfies AgentConfigAnswer)
    }),
  )

  http.get(
    `${path}/permissions`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const name = readName(context)
      const [[definition], global] = await Promise.all([findDefinitions(kind, target.places, name), readGeneralRules(target)])
      const agent = readRules(definition?.fields.permissions)
      // The failure handler is the second argument of then, so it covers whatever goes wrong while
      // asking OpenCode. With a definition at hand the answer is put together from the files,
      // general rules first and the agent's own behind them; without one the error goes on to the
      // caller.
      const effective = await readAgent(openCode, name, target.directory).then(
        ({ permissions }) => permissions,
        (error: unknown) => {
          // An agent that was just made may have to wait for OpenCode's next start.
          if (definition) return [...global, ...agent]
          throw error
        },
      )
      return answerJson({ global, agent, effective } satisfies AgentPermissionsAnswer)
    }),
  )

  http.get(
    '/api/config/disabled-agents',
    fileCall(async (context) => {
      const { places } = await readTarget(context.req.raw, workspace)
      return answerJson(listDisabled(await listDefinitions(kind, places)))
    }),
  )

  http.post(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      // Scope and copyOf are split off because they steer the call; only what remains in config is
      // written as fields.
      const { scope = 'user', copyOf, ...config } = await readBody(context.req.raw, newAgent)
      return write(target, readName(context), async (name, definitions) => {
        // The definitions come from all places of the target, so a name used in one scope can't be
        // taken in another.
        if (definitions.length > 0) throw nameTaken(name)
        refuseBuiltIn(name)
        const place = placeFor(target, scope)
        // What is written about a built-in agent is no agent by itself.
        const [original] = copyOf && !builtInAgents.has(copyOf.name) ? await findOriginal(kind, workspace, copyOf) : []
        const request = original?.fields.request
        // Later spreads win: the known fields start as undefined, the original's request is put
        // back, and the form's values go on top. That request is also what readChanges merges
        // into, so parts of it that the form leaves out survive the copy.
        const fields = { ...(original && { ...withoutKnownFields, request }), ...readChanges(config, { request }) }
        await addDefinition(kind, place, name, fields, original)
        return { scope, path: place.folder }
      })
    }),
  )

  http.patch(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const body = await readBody(context.req.raw, agentPatch)
      if ('renameTo' in body) return rename(target, readName(context), checkName(body.renameTo.trim()))
      const { disabled, ...patch } = body
      return write(target, readName(context), async (name, definitions) => {
        const [definition] = definitions
        if (disabled) await forgetDefaultAgent(target.places, name)
        // Null and false both switch the agent on, while undefined leaves it as it is. Neither
        // gets written: the next line adds the field only when it is true.
        if (disabled === null || disabled === false) await enable(definitions)
        // A request in the patch is merged into the one from joinFields, which is that of the
        // first definition, and the first definition is also the one edited below. Keys therefore
        // stay in the file they came from.
        const changes = { ...readChanges(patch, joinFields(definitions)), ...(disabled && { disabled }) }
        // Refused when nobody knows this agent.
        if (!definition && !builtInAgents.has(name)) await readAgent(openCode, name, target.directory)
        // An existing definition is edited where it is. Only a name without one gets a new entry
        // among the user's own configuration.
        const written = definition ?? (await overrideBuiltIn(name, changes))
        if (definition && Object.keys(changes).length > 0) await editDefinition(kind, definition, changes)
        // Comes after the writing because it needs the scope in which the change landed.
        if (disabled) await forgetChosenAgent(services, name, written.scope)
        return written
      })
    }),
  )

  http.delete(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { scope } = await readBody(context.req.raw, agentRemoval)
      return write(target, readName(context), async (name, definitions) => {
        if (builtInAgents.has(name)) throw new HttpFailure(400, `"${name}" is a built-in agent and not deletable.`)
        // Without a scope in the body, that of the first definition counts, and every definition
        // in that scope goes. With three definitions of which only the last two are in the user
        // scope, no scope given removes the first alone, and "user" removes the other two. An
        // empty list leaves nothing and leads to the 404 below.
        const removed = definitions.filter((definition) => definition.scope === (scope ?? definitions[0]?.scope))
        const [first] = removed
        if (!first) throw new HttpFailure(404, `The definition of the agent "${name}" was not found.`, { code: 'gone' })
        for (const definition of removed) await removeDefinition(kind, definition)
        // While a definition remains in another scope the name still stands for an agent, so
        // default_agent may keep it.
        if (removed.length === definitions.length) await forgetDefaultAgent(target.places, name)
        await forgetChosenAgent(services, name, first.scope)
        return { scope: first.scope, path: placeFor(target, first.scope).folder }
      })
    }),
  )

  /** All that defines it goes along: laid over each other they are one agent. */
  function rename(target: ConfigTarget, oldName: string, newName: string): Promise<Response> {
    return write(target, oldName, async (name, definitions) => {
      refuseBuiltIn(name)
      refuseBuiltIn(newName)
      // This check also turns down a rename to the same name when it has definitions. All checks
      // stand before the first renameDefinition, so a refused rename changes no file.
      if ((await findDefinitions(kind, target.places, newName)).length > 0) throw nameTaken(newName)
      const [first] = definitions
      if (!first) throw new HttpFailure(404, `The definition of the agent "${name}" was not found.`, { code: 'gone' })
      for (const definition of definitions) await renameDefinition(kind, definition, newName)
      // Default agent and commands refer to the agent by name and would otherwise point to one
      // that is gone.
      await renameAgentMentions(target.places, name, newName)
      await renameChosen(services, { kind: 'agent', name, newName }, first.scope)
      return { scope: first.scope, path: placeFor(target, first.scope).folder }
    })
  }

  type Change = (name: string, definitions: Definition[]) => Promise<Written>

  function write(target: ConfigTarget, name: string, change: Change): Promise<Response> {
    return answerChange(services, target, { event: 'agent.updated' }, async () => {
      // The lookup happens inside the callback, so a change works on the definitions as they are
      // when it runs.
      return change(name, await findDefinitions(kind, target.places, name))
    })
  }
}

function nameTaken(name: string): HttpFailure {
  return new HttpFailure(409, `There is an agent "${name}" already.`, { code: 'name-taken', name })
}

/**
 * Compares in lower case, so a name that differs from a built-in one only by capitals is refused
 * too. The code is the same as in nameTaken, which lets a client treat both alike.
 */
function refuseBuiltIn(name: string): void {
  if (builtInAgents.has(name.toLowerCase()))
    throw new HttpFailure(409, `"${name}" is the name of a built-in agent.`, { code: 'name-taken', name })
}

// ---- reading

function describeOrigin(definitions: Definition[], name: string): AgentOriginAnswer {
  const describe = (form: Definition['form']) => {
    const definition = definitions.find((candidate) => candidate.form === form)
    return definition ? { exists: true, scope: definition.scope, path: definition.path } : { exists: false }
  }
  return {
    scope: definitions[0]?.scope,
    sources: { md: describe('md'), json: describe('json') },
    isBuiltIn: builtInAgents.has(name),
  }
}

function readRules(value: unknown): AgentPermissionRule[] {
  // Checks rule by rule: a malformed one is dropped and the rest stay. Anything but a list counts
  // as no rules.
  return Array.isArray(value) ? value.filter((rule): rule is AgentPermissionRule => permissionRule.safeParse(rule).success) : []
}

/**
 * OpenCode lays all definitions of an agent over each other, with the rules of each behind those below. The request may hold keys, which
 * must not come from one file into another: it is that of the first one alone.
 */
function joinFields(definitions: readonly Definition[]): Values {
  // For definitions A and B, in this order, the rules become those of B followed by those of A,
  // and a field that both have keeps the value of A.
  const rules = definitions.toReversed().flatMap(({ fields }) => readRules(fields.permissions))
  const fields = Object.assign({}, ...definitions.toReversed().map((definition) => definition.fields)) as Values
  return { ...fields, request: definitions[0]?.fields.request, permissions: rules.length > 0 ? rules : undefined }
}

/** The fields that the application knows, as they are written. */
function readConfig(fields: Values): AgentConfig {
  return readWellFormed(agentConfig, { ...fields, model: formatModel(fields.model) })
}

async function readAgent(openCode: OpenCodeLink, name: string, directory: string | null): Promise<AgentInfo> {
  return requireAgent(await readOpenCodeData<AgentInfo[]>(openCode, '/api/agent', directory), name)
}

function requireAgent(agents: AgentInfo[], name: string): AgentInfo {
  const agent = agents.find(({ id }) => id === name)
  if (!agent) throw new HttpFailure(404, `The agent "${name}" was not found.`, { code: 'gone' })
  return agent
}

/** What the configuration says for all agents. */
export async function readGeneralRules({ places }: Pick<ConfigTarget, 'places'>): Promise<AgentPermissionRule[]> {
  // Reversed as in joinFields, so the rules of the first document come last.
  return (await readDocuments(places)).toReversed().flatMap(({ config }) => readRules(config.permissions))
}

/** The agent as OpenCode has it now, with the rules that only this one has. */
async function readPresent(openCode: OpenCodeLink, target: ConfigTarget, name: string): Promise<AgentConfig> {
  // The whole list of agents is needed, not just the one asked for, because the shared rules are
  // found by comparison.
  const [agents, general] = await Promise.all([
    readOpenCodeData<AgentInfo[]>(openCode, '/api/agent', target.directory),
    readGeneralRules(target),
  ])
  const { id: _id, name: _name, model, ...info } = requireAgent(agents, name)
  const permissions = withoutGeneralRules(
    info.permissions,
    agents.map((agent) => agent.permissions),
    general,
  )
  return readConfig({ ...info, permissions, model: model && formatAgentModel(model) })
}

/**
 * OpenCode tells all rules of an agent in one list, which begins with those that every agent has. Written down for one agent they would
 * overrule whatever the user forbids everybody later. When all agents that there are forbid the same besides, that counts as their own.
 */
function withoutGeneralRules(
  rules: AgentPermissionRule[],
  ofAll: AgentPermissionRule[][],
  general: AgentPermissionRule[],
): AgentPermissionRule[] {
  const isSame = (rule: AgentPermissionRule) => (other: AgentPermissionRule | undefined) => isDeepStrictEqual(rule, other)
  // Finds the first position where some agent has another rule, or none at all because its list is
  // shorter. It is -1 when every rule is shared, as with a single agent, and then the whole list
  // counts as shared.
  const first = rules.findIndex((rule, index) => !ofAll.every((others) => isSame(rule)(others[index])))
  const shared = first < 0 ? rules : rules.slice(0, first)
  // Cuts behind the last shared rule that is no deny or that the general rules contain. With
  // shared rules "allow a, deny b, deny c" and "deny b" general, the last match is at index 1, so
  // "deny c" and all that follows are kept. Without a match, -1 + 1 keeps everything.
  return rules.slice(shared.findLastIndex((rule) => rule.effect !== 'deny' || general.some(isSame(rule))) + 1)
}

function formatAgentModel({ providerID, id, variant }: ModelRef): string | undefined {
  return formatModel({ providerID, model: id, variant })
}

function listDisabled(definitions: Definition[]): DisabledAgentsAnswer {
  const names = [...new Set(definitions.map(({ name }) => name))]
  const agents = names.flatMap((name) => {
    const all = definitions.filter((definition) => definition.name === name)
    // A name for which no switch-off is found yields an empty list, which flatMap drops. The
    // description may come from another definition than the deciding one.
    const deciding = findSwitchOff(all)
    if (!deciding) return []
    const description = all.map(({ fields }) => fields.description).find((text) => typeof text === 'string')
    return [{ name, scope: deciding.scope, path: deciding.path, description, isBuiltIn: builtInAgents.has(name) }]
  })
  return { agents }
}

// ---- changing

function readChanges({ request, ...patch }: Values, present: Values = {}): Values {
  // A missing request is left out and stays untouched, while null is passed on as a change of its
  // own.
  if (!isRecord(request)) return toChanges({ ...patch, ...(request === null && { request }) }, present)
  const old = recordAt(present, 'request')
  // Of the body a form knows these two; whatever else is written there stays.
  const { temperature: _temperature, top_p: _topP, ...otherBody } = recordAt(old, 'body')
  // With an old body of temperature 0.2 and seed 1, a new body of temperature 0.5 gives seed 1 and
  // temperature 0.5. An empty new body leaves only the seed, and a request without a body keeps
  // the old one whole.
  const body = request.body === undefined ? old.body : { ...otherBody, ...(request.body as Values) }
  // Parts other than the body are replaced whole. Empty ones are dropped, and if none is left,
  // request itself becomes undefined.
  const parts = Object.entries({ ...old, ...request, body }).filter(([, part]) => Object.keys(part ?? {}).length > 0)
  return toChanges({ ...patch, request: parts.length > 0 ? Object.fromEntries(parts) : undefined }, present)
}

/** A copy has what its form says, and of its original only what no form knows. */
const withoutKnownFields: Values = Object.fromEntries([...agentFieldNames, 'disabled'].map((field) => [field, undefined]))

/** Takes away every word that switches it off, and what is left empty by that. */
async function enable(definitions: Definition[]): Promise<void> {
  for (const definition of definitions.filter(({ fields }) => fields.disabled === true)) {
    // A json entry that says only "disabled" would be empty afterwards, so it is removed entirely.
    // An md definition is always edited instead.
    const isNothingElse = definition.form === 'json' && Object.keys(definition.fields).length === 1
    if (isNothingElse) await removeDefinition(kind, definition)
    else await editDefinition(kind, definition, { disabled: undefined })
  }
}

/** OpenCode lays an entry over the agent that it has itself: only what differs is written. */
async function overrideBuiltIn(name: string, changes: Values): Promise<Written> {
  const path = await documentFor(userPlace(), (config) => 'agents' in config)
  // With no changes, as when an agent without a definition is switched on, nothing is written, but
  // scope and path are still returned for the answer.
  if (Object.keys(changes).length > 0) await editDocument(path, (config) => withValue(config, ['agents', name], changes))
  return { scope: 'user', path }
}
