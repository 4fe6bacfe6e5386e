/*
 * Turns an occasion in a session into the title and body of a notification. A template is split at
 * its placeholders, each name is looked up by a reader that asks the agent, git or the settings,
 * and the parts are joined again. Parts that are not plain strings stay apart until wordNotice
 * receives them.
 */
import type { SessionInfo, SessionMessageInfo } from '@opencode/client'
import { basename } from 'node:path'
import { builtInMessage, builtInTitles, type NoticeWords, type SessionNoticeKind, wordNotice } from '../../src/contract/notifications'
import type { ServerText } from '../../src/contract/write-server-text'
import { readSetting } from '../../src/contract/settings'
import { findCheckout } from '../git/checkout'
import { listWorktrees, readCurrentBranch } from '../git/repository'
import { readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import { readProjects } from '../projects/known-projects'
import type { Services } from '../services'

type Needs = Pick<Services, 'openCode' | 'settings'>
type Occasion = { kind: SessionNoticeKind; session: SessionInfo; /** In place of the agent's last answer. */ message?: ServerText }

const longestMessage = 200
const placeholder = /\{(\w+)\}/g

/** The user's template for this kind, or the built-in one, filled in. Only what it names is looked up. */
export async function composeNotice(services: Needs, occasion: Occasion): Promise<NoticeWords> {
  // An empty title or message counts as not set, which is why the choices below test for truth and
  // not for undefined.
  const own = readSetting(services.settings.read(), 'notificationTemplates')[occasion.kind]
  const readers = placeholderReaders(services, occasion)
  // A notice with a gap is better than none.
  const read = async (name: string) => readers[name]!().catch(() => '')
  const fill = async (template: string): Promise<ServerText> => {
    // Every second one is the name of a placeholder.
    const parts = await Promise.all(
      template.split(placeholder).map((part, index) => (index % 2 === 0 ? part : Object.hasOwn(readers, part) ? read(part) : `{${part}}`)),
    )
    // One part that is an object, such as the key for an untitled session, keeps the whole text a
    // list. Joining it would print "[object Object]".
    return parts.every((part) => typeof part === 'string') ? parts.join('').trim() : parts
  }
  const title = own.title
    ? await fill(own.title)
    : { key: builtInTitles[occasion.kind], values: { session_name: await read('session_name') } }
  return wordNotice(title, await fill(own.message || builtInMessage))
}

function placeholderReaders({ openCode, settings }: Needs, { session, message }: Occasion): Record<string, () => Promise<ServerText>> {
  const { directory } = session.location
  const readAnswer = async () => {
    const path = `${sessionPath(session.id)}/message?limit=10`
    const newestFirst = await readOpenCodeData<SessionMessageInfo[]>(openCode, path, null)
    // The first message from either side decides. If that is the user's, there is no answer yet,
    // and an older one would belong to an earlier question.
    const last = newestFirst.find(({ type }) => type === 'assistant' || type === 'user')
    return last?.type === 'assistant' ? last : null
  }
  return {
    async project_name() {
      const mainCheckout = (await listWorktrees(directory).catch(() => []))[0]?.path
      const projects = readProjects(settings)
      // An exact match wins over the main checkout. A session in the worktree /w/fix of a project
      // at /w/main has no entry of its own and so gets the label of /w/main.
      const project = projects.find(({ path }) => path === directory) ?? projects.find(({ path }) => path === mainCheckout)
      return project?.label || basename(project?.path ?? mainCheckout ?? directory)
    },
    worktree: async () => basename((await findCheckout(directory))?.root ?? directory),
    branch: async () => ((await findCheckout(directory)) ? readCurrentBranch(directory) : ''),
    session_name: async () => session.title || { key: 'server.notice.untitledSession' },
    agent_name: async () => session.agent ?? (await readAnswer())?.agent ?? '',
    model_name: async () => session.model?.id ?? (await readAnswer())?.model.id ?? '',
    async last_message() {
      // A text given as an object can't be shortened here and passes through whole. A given
      // string, even an empty one, takes the place of the answer.
      if (typeof message === 'object') return message
      return toOneLine(message ?? (await readAnswer())?.content.findLast((part) => part.type === 'text')?.text ?? '')
    },
  }
}

/** A notification shows no markdown, so the most common marks go. */
export function toOneLine(text: string): string {
  // Cutting to 4000 characters first keeps the patterns from running over a very long answer of
  // which 200 are shown.
  const plain = text
    .slice(0, 20 * longestMessage)
    .replace(/^\s*(```.*|#{1,6} |> )/gm, '')
    .replace(/\[([^\]\n]+)\]\([^)\s]+\)|`([^`\n]+)`|\*\*([^*\n]+)\*\*/g, '$1$2$3')
  // Spreading splits by code points, so the cut can't halve an emoji. 201 characters become 199
  // and the ellipsis.
  const characters = [...plain.replace(/\s+/g, ' ').trim()]
  return characters.length > longestMessage ? `${characters.slice(0, longestMessage - 1).join('')}…` : characters.join('')
}
