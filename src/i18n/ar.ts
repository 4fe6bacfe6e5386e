import { chat } from './ar/chat'
import { common } from './ar/common'
import { dialog } from './ar/dialog'
import { errorBoundary } from './ar/error-boundary'
import { header } from './ar/header'
import { numberInput } from './ar/number-input'
import { projects } from './ar/projects'
import { sessions } from './ar/sessions'
import { settings } from './ar/settings'
import { sortableTabsStrip } from './ar/sortable-tabs-strip'
import { spaces } from './ar/spaces'
import { textarea } from './ar/textarea'
import { worktree } from './ar/worktree'
import { english } from './en'
import type { Dictionary } from './translate'

/** Without a mark behind it, the full stop of a sentence that is not translated yet would stand in front of it. */
const untranslated = Object.entries(english).filter(([, text]) => /[.?:…]$/.test(text)).map(([key, text]) => [key, `${text}\u200e`])

export const dict: Dictionary = {
  ...Object.fromEntries(untranslated),
  ...chat,
  ...common,
  ...dialog,
  ...errorBoundary,
  ...header,
  ...numberInput,
  ...projects,
  ...sessions,
  ...settings,
  ...sortableTabsStrip,
  ...spaces,
  ...textarea,
  ...worktree,
}
