/*
 * Decides what the page of a server shows: the draft, a stored server, nothing while loading, or a
 * hint to choose or add one. `selectedMcpName` in the store steers this, with `draftName` standing
 * for the new server. `NewServer` writes its edits to the draft in the store and makes a server of
 * it on creation; `StoredServer` lays its edits over the stored values and sends both on saving.
 * Both check with `findMcpProblem` and ask for the status anew after writing.
 */
import { useMemo } from 'react'
import { useMcpConfigStore } from '../../../config/catalogues/mcp-config-store'
import type { McpServerConfig, McpServerDraft } from '../../../config/catalogues/mcp-servers'
import type { McpServerStatus } from '../../../config/catalogues/mcp-status-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { ChangesForm } from '../kit/editing/changes-form'
import { DraftActions } from '../kit/editing/draft-actions'
import { draftName } from '../kit/editing/drafts'
import { showNewItemPlace, useNewItemPlace } from '../kit/editing/new-item-place'
import { mayInterrupt } from '../kit/editing/interruption'
import { useItemEdits } from '../kit/editing/use-item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { EmptyPage } from '../kit/empty-page'
import { useSettingsDirectory, useSettingsProject } from '../kit/settings-directory'
import { ConnectionCard } from './connection-card'
import { ImportCard } from './import-card'
import { readMcpDraft } from './mcp-drafts'
import { McpForm } from './mcp-form'
import { toServerName } from './mcp-import'
import { findMcpProblem } from './mcp-problems'
import { discardMcpDraft, editMcpDraft, isMcpDraftBegun, mcpEditsOf, startMcpDraft } from './mcp-selection'
import { refreshMcpStatus, useMcpServers } from './use-mcp-servers'

export function McpServerPage() {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const { servers, statusOf, statusError, isLoading } = useMcpServers(directory)
  const selected = useMcpConfigStore((state) => state.selectedMcpName)
  const draft = useMcpConfigStore((state) => state.mcpDraft)
  // Both conditions are needed: when `draftName` is selected but no draft is left, the page falls
  // through to the cases below.
  if (selected === draftName && draft) return <NewServer draft={draft as McpServerDraft} />
  const server = servers.find(({ name }) => name === selected)
  if (server) {
    const status = { status: statusOf(server.name), statusError }
    // The key makes React build the form anew for another server or directory. Without it the
    // state of one could show up under the other, also where two projects have a server of the
    // same name.
    return <StoredServer key={`${directory} ${server.name}`} server={server} {...status} directory={directory} />
  }
  // This comes after the search, so a server already found stays on the page while loading goes
  // on. Without it the hint to add a first server could flash up before the list is there.
  if (isLoading) return null
  const hasServers = servers.length > 0
  return (
    <EmptyPage
      icon="server"
      title={t(hasServers ? 'settings.mcp.page.choose' : 'settings.mcp.page.first')}
      description={t(hasServers ? 'settings.mcp.page.chooseHint' : 'settings.mcp.grid.emptyHint')}
    >
      <Button variant="outline" size="sm" onClick={startMcpDraft}>
        {t('settings.mcp.sidebar.actions.addServerTitle')}
      </Button>
    </EmptyPage>
  )
}

/** What is typed lies in the store, so that it is still there after a look at another page. */
function NewServer({ draft }: { draft: McpServerDraft }) {
  const { t } = useI18n()
  const place = useNewItemPlace(draft, 'user', useSettingsProject())
  const { scope, project, directory } = place
  // The names are read for the directory of the chosen place, the same one that `createMcp` is
  // given.
  const { servers } = useMcpServers(directory)
  // The draft keeps the text as typed; only the name that is checked and created is cleaned. "git
  // hub" is thus compared with the taken names as "git-hub".
  const name = toServerName(draft.name)
  const problem = findMcpProblem(
    { ...draft, name },
    servers.map((server) => server.name),
  )
  const create = async () => {
    // Everything below waits for this answer: on a no, nothing is written and the draft stays as
    // it is.
    if (!(await mayInterrupt(t, t('settings.common.actions.create')))) return
    showNewItemPlace(place)
    // Keeps the function and not a state: after the wait, `store()` must give the selection of
    // that moment.
    const store = useMcpConfigStore.getState
    const result = await store().createMcp({ ...draft, name, scope }, directory)
    // The user may have gone on to another one meanwhile.
    const isShown = store().selectedMcpName === draftName
    store().setMcpDraft(null)
    if (isShown) store().setSelectedMcp(name)
    tellWriteResult(result, t)
    void refreshMcpStatus(directory)
  }
  return (
    <SettingsPageFrame title={t('settings.mcp.page.newTitle')}>
      <DraftActions
        draft={{ name: name || t('settings.mcp.page.newTitle') }}
        isTouched={isMcpDraftBegun(draft)}
        problem={problem && t(problem)}
        onCreate={create}
        onDiscard={discardMcpDraft}
      >
        <ImportCard onImport={editMcpDraft} />
        <div className="pt-7 first:pt-0">
          <McpForm isNew values={{ ...draft, scope }} project={project} edit={editMcpDraft} />
        </div>
      </DraftActions>
    </SettingsPageFrame>
  )
}

type StoredServerProps = {
  server: McpServerConfig
  status: McpServerStatus | undefined
  statusError: string | null
  directory: string | null
}

function StoredServer({ server, status, statusError, directory }: StoredServerProps) {
  const { t } = useI18n()
  const project = useSettingsProject()
  const { name } = server
  // Keeps one draft object for as long as `server` is the same, instead of handing `useItemEdits`
  // a new one at each render.
  const stored = useMemo(() => readMcpDraft(server), [server])
  // `mcpEditsOf` gives the key by which deleting this server finds its unsaved changes too, so
  // both places must go on using it.
  const edits = useItemEdits<McpServerDraft>({
    of: mcpEditsOf(directory, name),
    name,
    stored,
    savesItself: false,
    async save(changes) {
      // The changes are laid over `stored`, so that `updateMcp` gets a complete draft and not just
      // what was edited.
      tellWriteResult(await useMcpConfigStore.getState().updateMcp(name, { ...stored, ...changes }, directory), t)
      void refreshMcpStatus(directory)
    },
  })
  const { values } = edits
  // No names are given as taken: the server's own would be among them and count as a duplicate,
  // and the name doesn't change here.
  const problem = findMcpProblem(values, [])
  return (
    <SettingsPageFrame title={name}>
      <ChangesForm edits={edits} problem={problem && t(problem)}>
        <ConnectionCard
          name={name}
          status={status}
          statusError={statusError}
          isEnabled={!server.disabled}
          isForbidden={server.isForbidden}
          directory={directory}
        />
        <div className="pt-7">
          <McpForm values={values} project={project} edit={edits.edit} />
        </div>
        {/* The name and who has the server stay as they are. */}
        <div className="pt-7">
          <ImportCard onImport={({ name: _name, scope: _scope, ...fields }) => edits.edit(fields)} />
        </div>
      </ChangesForm>
    </SettingsPageFrame>
  )
}
