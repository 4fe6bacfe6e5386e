import type { Capability, Guest } from '../../contract/extensions'
import type { TranslationKey } from '../../i18n/translate'
import type { IconName } from '../../ui/icons/icon'

/** As a whole it could read like a sentence of this dialog. */
const quote = (argument: string) => `"${argument.replaceAll('"', '\\"')}"`

type Right = {
  icon: IconName
  title: TranslationKey
  detail: TranslationKey
  /** The places, addresses or programs that this one may have. */
  list?: (ask: Guest['ask']) => readonly string[]
}

/** How each right is explained to the user who is asked for it. */
export const rights: Record<Capability, Right> = {
  sessions: {
    icon: 'chat-history',
    title: 'settings.extensions.capability.sessions',
    detail: 'settings.extensions.capability.sessionsDetail',
  },
  prompt: { icon: 'send-plane', title: 'settings.extensions.capability.prompt', detail: 'settings.extensions.capability.promptDetail' },
  conversation: {
    icon: 'chat-thread',
    title: 'settings.extensions.capability.conversation',
    detail: 'settings.extensions.capability.conversationDetail',
  },
  shells: { icon: 'terminal-box', title: 'settings.extensions.capability.shells', detail: 'settings.extensions.capability.shellsDetail' },
  files: { icon: 'file-edit', title: 'settings.extensions.capability.files', detail: 'settings.extensions.capability.filesDetail' },
  filesystem: {
    icon: 'folder',
    title: 'settings.extensions.capability.filesystem',
    detail: 'settings.extensions.capability.filesystemDetail',
    list: ({ filesystem }) => filesystem,
  },
  model: { icon: 'sparkling', title: 'settings.extensions.capability.model', detail: 'settings.extensions.capability.modelDetail' },
  origins: {
    icon: 'global',
    title: 'settings.extensions.capability.origins',
    detail: 'settings.extensions.capability.originsDetail',
    list: ({ origins }) => origins,
  },
  network: {
    icon: 'cloud',
    title: 'settings.extensions.capability.network',
    detail: 'settings.extensions.capability.networkDetail',
    list: ({ apiOrigin, signInOrigins }) => (apiOrigin === null ? [] : [apiOrigin, ...signInOrigins]),
  },
  service: {
    icon: 'alert',
    title: 'settings.extensions.capability.service',
    detail: 'settings.extensions.capability.serviceDetail',
    // Told apart from the command line as programs tell them, too.
    list: ({ command, sockets }) => [
      command.map(quote).join(' '),
      ...sockets.map((path) => (path.startsWith('\\') ? path : `unix:${path}`)),
    ],
  },
}
