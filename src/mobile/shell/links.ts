import { isWindowLocked } from '../../access/gate/session-lock'
import { askToConnect, connectAsAgreed, readServerName, stopAskingToConnect } from '../../access/servers/asked-connection'
import { goToServer } from '../../access/servers/go-to-server'
import { useOfferedLink } from '../../access/servers/offered-server'
import { offerOtherServer } from '../../access/servers/return-to-server'
import { translateNow as t } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { normalizePath } from '../../lib/paths'
import { disconnectedRuntimeKey, getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { currentHostId } from '../../runtime/hosts/current-host'
import { readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { findOldest, hostServerId } from '../../runtime/hosts/host-addresses'
import { followPhone } from '../../runtime/phone-plugins'
import { captureRuntime } from '../../runtime/runtime-guard'
import { noteAttention } from '../../sessions/attention'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { findWorktreeOf } from '../../sessions/worktrees/find-worktree'
import { useSettingsPages, type SettingsPageSlug } from '../../shell/settings-pages'
import { returnToChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { followOpenedLinks } from './opened-links'
import { parsePhoneLink, type PhoneLink } from './phone-link'
import { showSessions } from './show-sessions'
import { hasProjects, hasWorktrees, untilKnown, isChatShown, untilKnownToUser } from './until-known'

/** Opens what other applications, notices and the home screen ask for. */
export function followLinks(): () => void {
  const stops = [
    followOpenedLinks(openLink),
    followPhone<{ notification?: { data?: unknown } }>('PushNotifications', 'pushNotificationActionPerformed', ({ notification }) => {
      if (isRecord(notification?.data)) void openNotice(notification.data)
    }),
    onRuntimeEndpointChanged(({ runtimeKey }) => {
      // Whoever works with a server has answered.
      if (runtimeKey !== disconnectedRuntimeKey) useOfferedLink.setState({ link: null })
      const link = waiting
      waiting = null
      if (link) void follow(link)
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

type FollowedLink = Exclude<PhoneLink, { kind: 'connect' }>

/** What was asked for before the window had a server. */
let waiting: FollowedLink | null = null

function openLink(url: string): void {
  const link = parsePhoneLink(url)
  if (!link) return
  if (link.kind === 'connect') void offerServer(link.link)
  else if (getRuntimeKey() === disconnectedRuntimeKey) waiting = link
  else void follow(link)
}

/** Notices name the server that sent them: the phone may have gone on to another one. */
async function openNotice(notice: Record<string, unknown>): Promise<void> {
  const { url, deeplink, sessionId, serverId } = notice
  const list = typeof serverId === 'string' ? await readDesktopHosts().catch(() => null) : null
  if (list) {
    const named = list.hosts.filter((host) => hostServerId(host) === serverId)
    // It may have taken another identity since.
    const sender = findOldest(named.length > 0 ? named : list.hosts.filter((host) => host.formerServerId === serverId))
    const current = list.hosts.find(({ id }) => id === currentHostId())
    // A server may not have said yet who it is, and this may be one of its own.
    if (!sender && !(current && hostServerId(current) === undefined)) return void toast.info(t('mobile.notice.unknownServer'))
    if (sender && sender.id !== currentHostId()) {
      // What is half typed in the settings would be gone with this server.
      if (!(await returnToChat())) return
      const attention = noteAttention()
      const problem = await goToServer(sender, () => !attention.hasTyped())
      if (problem) return void toast.error(sender.label, { description: problem })
      // Its session is at no other server.
      if (currentHostId() !== sender.id) return attention.hasTyped() ? offerOtherServer(() => void openNotice(notice)) : undefined
    }
  }
  const link = [url, deeplink].find((text) => typeof text === 'string')
  if (typeof link === 'string') openLink(link)
  else if (typeof sessionId === 'string') openLink(`morvalen://session/${encodeURIComponent(sessionId)}`)
}

async function offerServer(text: string): Promise<void> {
  const server = readServerName(text)
  if (server === null) return
  // Where the question can't be seen, or is covered before there is an answer, the screen in its place offers the link.
  const offer = { link: text }
  useOfferedLink.setState(offer, true)
  if (getRuntimeKey() === disconnectedRuntimeKey || isWindowLocked()) return
  const stop = useOfferedLink.subscribe((offered) => offered !== offer && stopAskingToConnect())
  const isMeant = await askToConnect(server)
  stop()
  if (useOfferedLink.getState() === offer) useOfferedLink.setState({ link: null })
  if (isMeant) await connectAsAgreed(text, server)
}

let followed = 0

async function follow(link: FollowedLink): Promise<void> {
  followed += 1
  await actions[link.kind](link as never)
}

const tellWindow = (event: string, detail: object) => void window.dispatchEvent(new CustomEvent(event, { detail }))

const actions: { [Kind in FollowedLink['kind']]: (link: Extract<FollowedLink, { kind: Kind }>) => unknown } = {
  session: ({ sessionId, messageId }) => tellWindow('morvalen:open-session', { sessionId, messageId }),
  async draft({ directory, projectId }) {
    const runtimeKey = getRuntimeKey()
    const canTell = () => (directory ? isKnown(directory) || hasWorktrees() : hasProjects())
    const open = (server?: object) => tellWindow('morvalen:open-draft-session', { directory, projectId, ...server })
    const waiting = untilKnownToUser(canTell)
    if (!(await isNewestAfter(waiting))) return
    const { attention } = await waiting
    if (directory && !isKnown(directory)) toast.info(t('mobile.link.unknownFolder'))
    else if (!attention.hasMoved()) open()
    else
      toast.info(t('mobile.link.newSession'), {
        duration: 10_000,
        action: { label: t('common.open'), onClick: () => open({ runtimeKey }) },
      })
  },
  async sessions() {
    if (await returnToChat()) showSessions()
  },
  async settings({ page }) {
    if (!(await returnToChat())) return
    const { setSettingsPage, setSettingsDialogOpen } = useUIStore.getState()
    if (page && useSettingsPages.getState()[page as SettingsPageSlug]) setSettingsPage(page)
    setSettingsDialogOpen(true)
  },
  changes: ({ path, isStaged }) =>
    showPanel((directory) => {
      if (path) useUIStore.getState().openContextDiff(directory, path, directory, { scope: isStaged ? 'staged' : undefined })
      else if (isStaged) useUIStore.getState().openContextPanelTab(directory, { mode: 'diff', diffScope: 'staged', stagedDiff: true })
      else useUIStore.getState().showContextSurface(directory, 'diff')
    }),
  files: () => showPanel((directory) => useUIStore.getState().showContextSurface(directory, 'file')),
}

/** Only the link that was opened last counts, however long an older one has to wait. */
async function isNewestAfter(wait: Promise<unknown>): Promise<boolean> {
  const own = followed
  const runtime = captureRuntime()
  await wait
  return own === followed && runtime.isCurrent()
}

async function showPanel(show: (directory: string) => void): Promise<void> {
  // Panels belong to the folder of a chat.
  if (!(await isNewestAfter(untilKnown(() => isChatShown() && getChatDirectory() !== undefined)))) return
  const directory = getChatDirectory()
  if (directory && (await returnToChat())) show(directory)
}

/** The agent obeys what lies in its folder, and any web page can name one. */
function isKnown(directory: string): boolean {
  const path = normalizePath(directory)
  return useProjectsStore.getState().projects.some((project) => normalizePath(project.path) === path) || findWorktreeOf(path) !== undefined
}
