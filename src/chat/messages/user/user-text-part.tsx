/*
 * Shows one text part of a prompt, which may be an attached context, typed words or typed words
 * with terminal excerpts. A context payload is read first and becomes a card or nothing; other
 * text is split into what the user typed and its terminal blocks. Typed words are rendered plain
 * or as markdown, with mentions as chips in both cases. Their box is measured while the message is
 * collapsed, and the result goes to the clamp, to the click handling and to the message that owns
 * the button.
 */
import { type MouseEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { selectSkillsForDirectory, useSkillsStore } from '../../../config/catalogues/skills-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { SimpleMarkdownRenderer } from '../../../markdown/markdown-renderer'
import type { TextPart } from '../../../runtime/opencode/records'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { useUIStore } from '../../../shell/ui-store'
import { selectCurrentTheme, useThemeStore } from '../../../theme/theme-store'
import { mergeClassNames } from '../../../ui/class-names'
import { getFileIconHref } from '../../../ui/icons/file-icon-ids'
import { ensureFileIconSprite } from '../../../ui/icons/file-icon-sprite'
import { Icon } from '../../../ui/icons/icon'
import { isReferencePayload, readContextPayload } from '../../context/context-payload'
import { parseTerminalContextBlock, type TerminalContext } from '../../context/terminal-context'
import { useFileOpener } from '../../tools/open-tool-file'
import type { AgentMention } from '../message-parts'
import { ContextPayloadBlock } from './context-card'
import { renderPromptMentions } from './mention-chips'
import { linkPromptMentions } from './prompt-mentions'
import { useTruncation } from './use-truncation'

/** A second click within this time means a word of the text, not the whole message. */
const doubleClickTime = 300

type UserTextPartProps = {
  part: TextPart
  agentMention?: AgentMention
  collapsed: boolean
  onExpandMessage(): void
  /** Must be stable. */
  onTruncationChange(partId: string, isCut: boolean): void
  attachmentFilenames: readonly string[]
}

/** What the user wrote, or something they attached. */
export function UserTextPart(props: UserTextPartProps) {
  const { part, collapsed, onExpandMessage, attachmentFilenames } = props
  const payload = readContextPayload(part)
  if (payload) {
    // References leave no trace in the bubble, not even an empty card.
    if (isReferencePayload(payload)) return null
    return <ContextPayloadBlock onExpand={onExpandMessage} {...{ payload, collapsed, attachmentFilenames }} />
  }
  // The typed text may be blank once the terminal blocks are taken out, and then no empty box is
  // rendered for it.
  const { visibleText, contexts } = parseTerminalContextBlock(part.text)
  return (
    <>
      {visibleText.trim() && <PromptText text={visibleText} {...props} />}
      {contexts.map((context, index) => (
        <TerminalExcerpt key={index} context={context} />
      ))}
    </>
  )
}

function PromptText(props: UserTextPartProps & { text: string }) {
  const { text, part, agentMention, collapsed, onExpandMessage, onTruncationChange, attachmentFilenames } = props
  const boxRef = useRef<HTMLDivElement>(null)
  // Serves the clamp and the click here; the parent keeps its own record by part id.
  const [isCut, setCut] = useState(false)
  const isPlain = useUIStore((state) => state.userMessageRenderingMode === 'plain')
  const themeVariant = useThemeStore((state) => selectCurrentTheme(state).metadata.variant)
  const { openFile } = useFileOpener()
  const directory = useChatDirectory()
  const skills = useSkillsStore((state) => selectSkillsForDirectory(state, directory))
  const known = useMemo(
    () => ({ skills: new Set(skills.map(({ name }) => name)), agent: agentMention, attachments: attachmentFilenames }),
    [skills, agentMention, attachmentFilenames],
  )
  // Attachments are the one kind of mention drawn with a file icon, so a prompt without them does
  // not ask for the sprite.
  useEffect(() => void (attachmentFilenames.length > 0 && ensureFileIconSprite()), [attachmentFilenames])
  // With plain lines of equal height, three fit and stay as they are. Four are reported as cut and
  // clamped to two, which leaves the third line's room for the button. On expanding, the hook
  // reports false, so the part leaves the parent's set and the button stays because the message is
  // expanded.
  useTruncation(
    boxRef,
    collapsed,
    useCallback(
      (cut) => {
        setCut(cut)
        onTruncationChange(part.id, cut)
      },
      [onTruncationChange, part.id],
    ),
    // The button for the rest would take the room of a third line.
    true,
  )

  // The pending expansion, kept in a ref so that a later click can cancel it without a render.
  const opening = useRef<ReturnType<typeof setTimeout>>(undefined)
  // A message that unmounts within the waiting time must not be expanded afterwards.
  useEffect(() => () => clearTimeout(opening.current), [])
  const handleClick = (event: MouseEvent<HTMLElement>) => {
    // Comes before everything else, so that any further click calls off the expansion. A double
    // click goes like this: the first click starts the timer, the second, 200 ms later, clears it
    // and starts none because its `detail` is 2, and the word stays selected.
    clearTimeout(opening.current)
    // The click may land on an icon or a label within a chip, so the control is looked for
    // upwards. Links and buttons other than skills keep their own behaviour and do not expand the
    // message.
    const control = (event.target as Element).closest('a, button')
    const skillName = control?.getAttribute('data-skill-name')
    if (skillName) {
      // Done before the lookup: a skill that is no longer in the list opens nothing, and the click
      // does not follow a link either.
      event.preventDefault()
      const path = skills.find(({ name }) => name === skillName)?.path
      if (path) openFile?.(path)
    } else if (isCut && !control && event.detail < 2) {
      // Read now, because React clears `currentTarget` once the handler has returned, long before
      // the timer fires.
      const box = event.currentTarget
      // The selection is checked when the time is up, not at the click. Dragging across words ends
      // in a single click as well, and expanding would then disturb what was selected.
      opening.current = setTimeout(() => isSelectingIn(box) || onExpandMessage(), doubleClickTime)
    }
  }

  return (
    // The keyboard has the button below the text.
    <div
      ref={boxRef}
      data-searched-text
      className={mergeClassNames(
        'wrap-anywhere',
        // What stands out, as the first digit of "24.", is cut off at the edge of the bubble, and not at that of the text.
        collapsed && `mv-prompt-clamped -mx-3.5 px-3.5 ${isCut ? 'line-clamp-2' : 'line-clamp-3'}`,
        isCut && 'cursor-pointer',
      )}
      onClick={handleClick}
    >
      {isPlain ? (
        <div className="text-start whitespace-pre-wrap [unicode-bidi:plaintext]">{renderPromptMentions(text, known)}</div>
      ) : (
        <SimpleMarkdownRenderer
          content={linkPromptMentions(text, known, (name) => getFileIconHref(name, { themeVariant }).slice(1))}
          className="wrap-anywhere"
          enableFileReferences={false}
          isTyped
        />
      )}
    </div>
  )
}

function isSelectingIn(box: Element): boolean {
  const selection = getSelection()
  // One end within the box is enough, so a selection that runs on into the next message counts
  // too. One that begins and ends outside does not, even if it passes over the box.
  return !!selection && !selection.isCollapsed && (box.contains(selection.anchorNode) || box.contains(selection.focusNode))
}

/**
 * The browser keeps the open state of `details`, so no React state is needed. The `tabIndex` on
 * the output lets the keyboard reach and scroll it when it is taller than its limit.
 */
function TerminalExcerpt({ context: { terminalLabel, startLine, endLine, text } }: { context: TerminalContext }) {
  const { t } = useI18n()
  return (
    <details className="mv-tile group/tile rounded-lg border bg-background text-ui">
      <summary className="flex items-center gap-1.5 rounded-lg px-2.5 py-1 text-muted-foreground hover:text-foreground [&::-webkit-details-marker]:hidden">
        <Icon name="terminal" className="size-3.5" />
        <bdi className="truncate">{t('chat.message.terminalContext', { terminal: terminalLabel, start: startLine, end: endLine })}</bdi>
        <Icon name="arrow-down-s" className="ms-auto size-3.5 group-open/tile:rotate-180" />
      </summary>
      <pre dir="ltr" tabIndex={0} className="max-h-48 overflow-auto border-t px-2.5 py-1.5 font-mono text-meta whitespace-pre-wrap">
        {text}
      </pre>
    </details>
  )
}
