/*
 * Sets up the missing components of a catalog entry and tells the user how it went.
 * installCatalogParts describes what will run, asks through mayChange, then runs one step after
 * another: servers, plugins, extensions, and skills grouped by source. The install functions throw
 * to report a failure, which becomes a line of the error toast; config results and guests are
 * collected and decide what is said at the end. The installingId in the catalog store admits one
 * install at a time, and captureRuntime guards what follows a wait against a change of runtime.
 */
import { useMcpConfigStore } from '../../config/catalogues/mcp-config-store'
import type { McpServerConfig } from '../../config/catalogues/mcp-servers'
import { useMcpStatusStore } from '../../config/catalogues/mcp-status-store'
import { usePluginsStore } from '../../config/catalogues/plugins-store'
import { useSkillsCatalogStore } from '../../config/catalogues/skills-catalog-store'
import type { ConfigWriteResult } from '../../config/config-writes'
import { type Guest, guestNeedsApproval } from '../../contract/extensions'
import { formatList } from '../../i18n/format-list'
import { translateNow as t } from '../../i18n/translate-now'
import { groupBy } from '../../lib/collections'
import { maskSecrets } from '../../lib/mask-secrets'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { describeInterruption } from '../../settings/agent/kit/editing/interruption'
import { tellWriteResult } from '../../settings/agent/kit/editing/write-result'
import { openInSight } from '../../shell/show-chat'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { offerApproval } from '../settings/approval'
import { installExtension } from '../settings/install'
import { reloadGuests } from '../state/guests-store'
import type { CatalogComponent, CatalogEntry, CatalogExtension, CatalogPlugin, CatalogServer, CatalogSkill } from './catalog-entry'
import { buildCatalogMcpForm, type CatalogAnswers, noAnswers } from './catalog-servers'
import { answersFor, changeAnswers, openCatalogEntry, useCatalogStore } from './catalog-store'
import { type CatalogPart, skillNameOf } from './entry-state'

/** How a server is reached or started, for people to read. */
export function describeServer({ url, command }: Pick<McpServerConfig, 'url' | 'command'>): string {
  // The url wins where both are set; a server with neither gives an empty list to mask.
  return maskSecrets(url ? [url] : (command ?? []))
}

/**
 * The components of one kind with their own fields, so that for "plugin" each element has a spec.
 */
type OfKind<Kind extends CatalogComponent['kind']> = readonly Extract<CatalogComponent, { kind: Kind }>[]

/** Sets up those of an entry that are not there yet. What fails holds up none of the others. Never fails: it says itself what came of it. */
export async function installCatalogParts(entry: CatalogEntry, parts: readonly CatalogPart[], directory: string | null): Promise<void> {
  // No await lies between this check and setting installingId below, so two quick submits cannot
  // both pass.
  if (useCatalogStore.getState().installingId) return
  const runtime = captureRuntime()
  const { id, name } = entry
  // Parts that are "taken" are dropped as well as those found: only null means that the place is
  // free.
  const missing = parts.filter(({ found }) => found === null).map(({ component }) => component)
  // The compiler does not narrow the union by a generic kind, hence the cast. It holds because the
  // filter compares the same kind at run time.
  const ofKind = <Kind extends CatalogComponent['kind']>(kind: Kind) =>
    missing.filter((component) => component.kind === kind) as unknown as OfKind<Kind>
  // Read once before the question, so the command shown there and the server written later come
  // from the same answers.
  const answers = answersFor(id)
  useCatalogStore.setState({ installingId: id })
  try {
    const question = { title: t('integrationsCatalog.install.question', { name }), action: t('integrationsCatalog.action.install') }
    // Declining leaves through the finally block, which frees the catalog for the next install.
    if (!(await mayChange(describePrograms(id, missing, answers), question))) return
    const warnings: ConfigWriteResult[] = []
    const guests: Guest[] = []
    // Functions rather than promises, so nothing starts before the loop calls it. Skills of one
    // source share a step: three skills from two sources make two steps.
    const steps = [
      ...ofKind('mcp').map((server) => async () => void warnings.push(await installServer(id, server, answers, directory))),
      ...ofKind('plugin').map((plugin) => async () => void warnings.push(await installPlugin(plugin))),
      ...ofKind('extension').map((extension) => async () => void guests.push(await installGuest(extension))),
      ...[...groupBy(ofKind('skill'), ({ source }) => source).values()].map((skills) => () => installSkills(skills, directory)),
    ]
    const problems: string[] = []
    for (const step of steps) {
      // The catch belongs to the single step, so the loop goes on after a failure and the toast
      // lists all problems together.
      await step().catch((error: unknown) => problems.push(explainFailure(error)))
      // After a change of runtime the remaining steps are left out and nothing is reported.
      if (!runtime.isCurrent()) return
    }
    if (problems.length > 0)
      return void toast.error(t('integrationsCatalog.install.failed', { name }), { description: problems.join('\n') })
    // Only the first result that needs attention is told. The plain success message appears when
    // there is neither such a result nor a guest awaiting approval.
    const warning = warnings.find(({ reloadFailed, requiresManualRestart }) => reloadFailed || requiresManualRestart)
    const unapproved = guests.find(guestNeedsApproval)
    if (unapproved) offerApproval(unapproved)
    if (warning) tellWriteResult(warning, t)
    else if (!unapproved) tellInstalled(entry, directory)
  } finally {
    // A run that outlived its runtime must not touch the mark, which may no longer be its own.
    if (runtime.isCurrent()) useCatalogStore.setState({ installingId: null })
  }
}

async function installServer(
  id: string,
  server: CatalogServer,
  answers: CatalogAnswers,
  directory: string | null,
): Promise<ConfigWriteResult> {
  const runtime = captureRuntime()
  const result = await useMcpConfigStore.getState().createMcp(buildCatalogMcpForm(id, server, answers), directory)
  if (!runtime.isCurrent()) return result
  // Reached only once createMcp has resolved: if it rejects, the answers stay in the form for
  // another try.
  changeAnswers(id, noAnswers)
  // Awaited because tellInstalled reads this server's status from the store once the steps are
  // done.
  await useMcpStatusStore.getState().refresh({ directory, silent: true })
  return result
}

async function installPlugin({ spec }: CatalogPlugin): Promise<ConfigWriteResult> {
  const result = await usePluginsStore.getState().createEntry({ spec, scope: 'user' })
  // A result that is not ok would otherwise count as a success, since the caller notices failures
  // by rejection only.
  if (!result.ok) throw new Error(result.message ?? t('common.failure.noAnswer'))
  return result
}

async function installGuest({ gitUrl }: CatalogExtension): Promise<Guest> {
  const result = await installExtension({ kind: 'input', input: gitUrl }, false)
  if (!result.ok) throw new Error(result.error)
  // Brings the new guest into the guests store, from which the catalog reads what is installed.
  await reloadGuests()
  return result.guest
}

/** All of one repository. */
async function installSkills(skills: readonly CatalogSkill[], directory: string | null): Promise<void> {
  const selections = skills.map(({ subpath }) => ({ skillDir: subpath }))
  // The first skill can speak for all, because a group from groupBy has at least one member and
  // its members share their source.
  const request = { source: skills[0]!.source, scope: 'user', selections, conflictPolicy: 'skipAll' } as const
  const answer = await useSkillsCatalogStore.getState().installSkills(request, { directory })
  if (!answer.ok) throw new Error(answer.error.message)
  // The user's own of the same name stay as they are.
  const skipped = answer.skipped.map(({ skillName }) => skillName)
  // A skipped skill counts as a failure of the step, even if others of the same request were
  // installed.
  if (skipped.length > 0) throw new Error(t('settings.skills.catalog.installSkill.toast.skipped', { skills: formatList(skipped) }))
}

/** What will run or be followed unseen. A server elsewhere is neither. */
function describePrograms(id: string, components: readonly CatalogComponent[], answers: CatalogAnswers): string {
  // Skills and servers that are not local yield false here and are filtered out at the end; skills
  // get their own paragraph below.
  const described = components.map((component) => {
    if (component.kind === 'mcp') {
      // Builds the same form that installServer will write, so the answers are part of the command
      // shown, with secrets masked.
      return (
        component.type === 'local' &&
        t('integrationsCatalog.install.program', { command: describeServer(buildCatalogMcpForm(id, component, answers)) })
      )
    }
    if (component.kind === 'plugin') return t('integrationsCatalog.install.plugin', { spec: component.spec })
    return component.kind === 'extension' && t('integrationsCatalog.install.extension', { url: component.gitUrl })
  })
  const skills = components.filter((component) => component.kind === 'skill')
  // One line for each source: subpaths "skills/a" and "skills/b" of one source are listed behind
  // it as a and b.
  const list = [...groupBy(skills, ({ source }) => source)].map(([source, own]) =>
    t('common.labelled', { label: source, value: formatList(own.map(({ subpath }) => skillNameOf(subpath))) }),
  )
  return [...described, list.length > 0 && t('integrationsCatalog.install.skills', { list: list.join('\n') })].filter(Boolean).join('\n\n')
}

/** A server that can't be used yet is no success. */
function tellInstalled({ id, name }: CatalogEntry, directory: string | null): void {
  // The server is stored under the entry's id. An entry without a server has no status here and
  // goes on to the success message.
  const state = useMcpStatusStore.getState().getStatusForDirectory(directory)[id]?.status
  if (state?.status === 'failed')
    return void toast.warning(t('integrationsCatalog.connect.failed', { name }), {
      description: 'error' in state ? state.error : undefined,
    })
  // Once OpenCode has asked the server, it may want a sign-in.
  if (state?.status === 'pending') useCatalogStore.setState({ signInId: id })
  // A pending server still gets the success message, but signInId has been set above in case it
  // asks for a sign-in later.
  if (state?.status !== 'needs_auth') return void toast.success(t('integrationsCatalog.install.success', { name }))
  useCatalogStore.setState({ signInId: id })
  toast.info(t('integrationsCatalog.install.needsSignIn', { name }), {
    action: { label: t('integrationsCatalog.action.signIn'), onClick: () => openInSight(() => openCatalogEntry(id)) },
  })
}

/** Asks when there is something to say of the change itself, or of the sessions at work that it may stop. */
export async function mayChange(text: string, question: { title: string; action: string; destructive?: boolean }): Promise<boolean> {
  // With no text and no interruption the message is empty and the change goes ahead unasked, as
  // for an entry that has only a remote server.
  const message = [text, describeInterruption(t)].filter(Boolean).join('\n\n')
  return message === '' || confirmQuestion.ask({ ...question, message })
}
