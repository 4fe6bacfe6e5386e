import { composer } from './chat/composer'
import { editor } from './chat/editor'
import { finding } from './chat/finding'
import { goals } from './chat/goals'
import { messages } from './chat/messages'
import { notices } from './chat/notices'
import { parallel } from './chat/parallel'
import { pickers } from './chat/pickers'
import { requests } from './chat/requests'
import { strips } from './chat/strips'
import { tools } from './chat/tools'
import { transcript } from './chat/transcript'
import { workStatus } from './chat/work-status'

/** The chat has so many texts that each of its rooms keeps a file of its own. */
export const chat = {
  ...composer,
  ...editor,
  ...finding,
  ...goals,
  ...messages,
  ...notices,
  ...parallel,
  ...pickers,
  ...requests,
  ...strips,
  ...tools,
  ...transcript,
  ...workStatus,
}
