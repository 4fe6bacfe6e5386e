/*
 * Turns pasted JSON into the fields of a server draft, or into a translatable reason why that
 * can't be done. `parseMcpServerImport` parses the text, looks for a server in the known
 * containers, then at the top level, then under a single name, and hands what it finds to
 * `normalizeMcpImportEntry`. The first container that is an object decides, even when that means a
 * failure. Failures come back as values, so callers look at `ok` first.
 */
import { getNodeValue, parseTree, type ParseError, printParseErrorCode } from 'jsonc-parser'
import { type McpServerDraft, readMcpProtocol } from '../../../config/catalogues/mcp-servers'
import type { TranslationKey, TranslationParams } from '../../../i18n/translate'
import { isRecord } from '../../../lib/is-record'
import { readArguments } from './command-line'

// Documentation shows how to set up a server as JSON for one tool or another. Their forms differ a little; all are read.

type Entry = Record<string, unknown>
/**
 * The name is handed back beside the fields, and a scope is never read from what was pasted.
 */
type ImportedFields = Omit<McpServerDraft, 'name' | 'scope'>
type McpImport =
  | { ok: true; name?: string; fields: ImportedFields }
  | { ok: false; problem: { key: TranslationKey; params?: TranslationParams } }

/**
 * The cast hides a missing translation from the compiler: each reason passed here, the parser's
 * error names included, needs its own key under this prefix.
 */
const fail = (problem: string, params?: TranslationParams): McpImport => {
  return { ok: false, problem: { key: `settings.mcp.import.problem.${problem}` as TranslationKey, params } }
}

export function parseMcpServerImport(text: string): McpImport {
  if (!text.trim()) return fail('empty')
  // Often only the member of an object is copied, without its braces.
  const isMember = /^\s*"/.test(text)
  const errors: ParseError[] = []
  const tree = parseTree(isMember ? `{${text}}` : text, errors, { allowTrailingComma: true })
  // `parseTree` carries on after an error and can return a tree all the same, so both are checked.
  // Only the first error is told, as later ones often follow from it.
  if (errors[0] || !tree) return describeSyntaxError(text, errors[0], isMember)
  const root: unknown = getNodeValue(tree)
  if (!isRecord(root)) return fail('noObject')

  // `mcp` may hold the servers itself or in an inner `servers`; the inner one is preferred when it
  // is an object. The order of the containers is the order of the search, so `mcpServers` goes
  // first.
  const { mcp } = root
  const containers = { mcpServers: root.mcpServers, mcp: isRecord(mcp) && isRecord(mcp.servers) ? mcp.servers : mcp, servers: root.servers }
  for (const [place, servers] of Object.entries(containers)) {
    if (!isRecord(servers)) continue
    // An empty container leaves `name` undefined. With two servers `others` has one member, hence
    // the 1 that is added for the count.
    const [[name, entry] = [], ...others] = Object.entries(servers)
    if (name === undefined) return fail('noServer', { place })
    if (others.length > 0) return fail('severalServers', { count: others.length + 1, place })
    return isRecord(entry) ? normalizeMcpImportEntry(name, entry) : fail('noEntry', { place })
  }
  // The variables of an entry may have names such as "url".
  if (looksLikeMcpEntry(root)) return normalizeMcpImportEntry(typeof root.name === 'string' ? root.name.trim() : '', root)
  const named = findSingleNamedMcpEntry(root)
  return named ? normalizeMcpImportEntry(named.name, named.entry) : fail('unknown')
}

const describedErrors = [
  'CommaExpected',
  'ColonExpected',
  'ValueExpected',
  'PropertyNameExpected',
  'CloseBraceExpected',
  'CloseBracketExpected',
  'UnexpectedEndOfString',
]

function describeSyntaxError(text: string, error: ParseError | undefined, isMember: boolean): McpImport {
  // Offset 23 in the wrapped text is 22 in the pasted one, which on a first line is column 23. The
  // limits keep the place within the pasted text when the error lies at the added closing brace or
  // after it.
  const offset = Math.min(Math.max(0, (error?.offset ?? 0) - (isMember ? 1 : 0)), text.length)
  const before = text.slice(0, offset).split('\n')
  const params = { line: before.length, column: before.at(-1)!.length + 1 }
  const kind = error && printParseErrorCode(error.error)
  return fail(kind && describedErrors.includes(kind) ? kind : 'InvalidSymbol', params)
}

/** The one member that is a server, where there is no other object beside it. */
function findSingleNamedMcpEntry(object: Entry): { name: string; entry: Entry } | null {
  // Neighbours that aren't objects, such as a string, don't count. Two objects give null, even if
  // just one of them is a server.
  const members = Object.entries(object).filter((member): member is [string, Entry] => isRecord(member[1]))
  const [name, entry] = members.length === 1 ? members[0]! : []
  return name !== undefined && entry && looksLikeMcpEntry(entry) ? { name, entry } : null
}

/**
 * Values that aren't text are passed over: with `url: 5` and a text in `serverUrl`, the latter is
 * taken.
 */
const readUrl = ({ url, serverUrl, httpUrl }: Entry) => toText([url, serverUrl, httpUrl].find((value) => typeof value === 'string')).trim()

function looksLikeMcpEntry(entry: Entry): boolean {
  return typeof entry.command === 'string' || Array.isArray(entry.command) || readUrl(entry) !== ''
}

function normalizeMcpImportEntry(name: string, entry: Entry): McpImport {
  // A command wins over a URL, and `type` isn't consulted: an entry with both is read as local and
  // its URL is left out.
  const isRemote = entry.command === undefined && readUrl(entry) !== ''
  const oauth = isRecord(entry.oauth) ? entry.oauth : {}
  const timeout = isRecord(entry.timeout) ? entry.timeout : {}
  // The spelling with underscores is looked up first; the other is used when that one is absent or
  // null. A local server gets none of these values.
  const ofOAuth = (key: string, other: string) => (isRemote ? toText(oauth[key] ?? oauth[other]) : '')
  return {
    ok: true,
    name: toServerName(name) || undefined,
    fields: {
      type: isRemote ? 'remote' : 'local',
      command: isRemote ? [] : readCommand(entry),
      url: isRemote ? readUrl(entry) : '',
      environment: toEntries(entry.env ?? entry.environment),
      headers: isRemote ? toEntries(entry.headers) : [],
      // Most tools sign in without being told.
      oauthEnabled: entry.oauth !== false,
      oauthClientId: ofOAuth('client_id', 'clientId'),
      oauthClientSecret: ofOAuth('client_secret', 'clientSecret'),
      oauthScope: ofOAuth('scope', 'scope'),
      oauthRedirectUri: ofOAuth('redirect_uri', 'redirectUri'),
      oauthCallbackPort: ofOAuth('callback_port', 'callbackPort'),
      oauthAuthServerMetadataUrl: ofOAuth('auth_server_metadata_url', 'authServerMetadataUrl'),
      timeoutStartup: isRemote ? '' : toText(timeout.startup),
      timeoutCatalog: toText(timeout.catalog),
      timeoutExecution: toText(timeout.execution),
      codemode: entry.codemode === true ? 'on' : entry.codemode === false ? 'off' : 'default',
      disabled: entry.disabled === true || entry.enabled === false,
      protocol: readMcpProtocol(entry.protocol),
    },
  }
}

/** A list, a program with a list of arguments, or a whole line. */
function readCommand({ command, args }: Entry): string[] {
  // With `args` the command stays one word, so a path with spaces survives. Only a text on its own
  // is cut, as "npx -y server" into three words.
  if (Array.isArray(command)) return command.map(toText)
  return Array.isArray(args) ? [toText(command), ...args.map(toText)] : readArguments(toText(command))
}

const toEntries = (values: unknown) =>
  isRecord(values) ? Object.entries(values).map(([key, value]) => ({ key, value: toText(value) })) : []

/**
 * The fields of the form hold text, so 3 becomes "3", true becomes "true" and an object becomes
 * its JSON.
 */
function toText(value: unknown): string {
  if (typeof value === 'string') return value
  return value === undefined || value === null ? '' : JSON.stringify(value)
}

/** Tools are called by the name of their server, so it holds only what such a name can. */
export function toServerName(typed: string): string {
  // Each run of other characters becomes one hyphen, then the hyphens at the ends go: " git hub! "
  // gives "git-hub-" and then "git-hub". Nothing is left of a name made up of such characters
  // alone, so callers must be ready for an empty one.
  return typed
    .trim()
    .replace(/[^\p{L}\p{N}_.-]+/gu, '-')
    .replace(/^-+|-+$/g, '')
}
