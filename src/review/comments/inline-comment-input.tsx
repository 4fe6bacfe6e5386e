import { useEffect, useEffectEvent, useRef } from 'react'
import { CommentEditorInput } from '../../kit/editor/comment-editor-input'
import { usePastedImageAttachments } from '../../kit/editor/use-pasted-images'
import { useI18n } from '../../i18n/i18n-provider'
import { isHardwareKey, useDeviceInfo } from '../../runtime/platform'
import {
  isCommentOpen,
  isCommentWanted,
  noteCommentFocused,
  type OpenComment,
  useOpenCommentsStore,
  wantComment,
  writeOpenComment,
} from '../../sessions/drafts/open-comments-store'
import { useChatContentPlace } from '../../sessions/drafts/content-place'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { Button } from '../../ui/button'
import { keepFocusInside } from '../../ui/field-box'
import { bringIntoView } from './bring-into-view'
import { useShownPull } from './changes-of-pull'
import { formatCommentRange } from './comment-range'
import { focusField } from './inline-comment-controller'
import { useKeptFocus } from './use-kept-focus'

type InlineCommentInputProps = {
  comment: OpenComment
  onSave(text: string): void
  onCancel(): void
}

/** The field below commented lines. Each key is kept at once, so it may go away and come back at any time. */
export function InlineCommentInput({ comment, onSave, onCancel }: InlineCommentInputProps) {
  const { id, savedText } = comment
  const { t } = useI18n()
  const { isMobile } = useDeviceInfo()
  const formRef = useRef<HTMLDivElement>(null)
  // Another view of the same file may show it too.
  const text = useOpenCommentsStore(({ texts }) => texts[id] ?? '')
  const { identity } = useChatContentPlace()
  const imagePaste = usePastedImageAttachments(id)
  // On a pull request, “Comment” would promise that its author reads it.
  const action = useShownPull() ? 'gitView.pr.actions.sendToAgent' : 'inlineComment.actions.comment'
  const isEmpty = !text.trim()
  const range = formatCommentRange(comment, t)

  // A panel out of sight may draw the same comment.
  const takesFocus = () => isCommentWanted(id, formRef.current!) && formRef.current!.checkVisibility({ visibilityProperty: true })
  const keepFocus = useKeptFocus(formRef, () => {
    if (!isCommentOpen(id)) return
    wantComment(id)
    // By then it may have moved to another place, or another panel still shows it: the next key must not be lost.
    queueMicrotask(() => document.activeElement === document.body && focusField(id))
  })
  useEffect(() => {
    if (!takesFocus()) return
    noteCommentFocused(id)
    if (formRef.current) bringIntoView(formRef.current, 'nearest')
    // oxlint-disable-next-line react/exhaustive-deps -- only as it appears
  }, [id])

  // The buttons of the form stay in sight when the keyboard of a phone opens, and as the text grows towards it.
  useEffect(() => {
    const form = formRef.current
    if (!form) return
    const show = () => form.contains(document.activeElement) && bringIntoView(form, 'nearest')
    const observer = new ResizeObserver(show)
    observer.observe(form)
    visualViewport?.addEventListener('resize', show)
    return () => {
      observer.disconnect()
      visualViewport?.removeEventListener('resize', show)
    }
  }, [])

  const leaveIfEmpty = useEffectEvent(({ target }: MouseEvent) => {
    if (isEmpty && !(target as Element).closest(`[data-comment-id="${CSS.escape(id)}"]`)) onCancel()
  })
  useEffect(() => {
    const listeners = new AbortController()
    const options = { capture: true, signal: listeners.signal }
    // The press that has opened it may still have its click on its way, and be followed by the second one of a double click. That would
    // select a word here, which the next key replaces.
    let isPressed = false
    const takePress = (event: MouseEvent) => {
      if (event.detail < 2) isPressed = true
      if (isPressed || !formRef.current?.contains(event.target as Node)) return
      event.preventDefault()
      event.stopPropagation()
      // By now Firefox has selected the whole text.
      const selection = getSelection()
      if (selection?.type === 'Range') selection.collapseToEnd()
    }
    document.addEventListener('mousedown', takePress, options)
    // A click of the keyboard has no press.
    document.addEventListener('click', (event) => (event.detail === 0 || isPressed) && leaveIfEmpty(event), options)
    return () => listeners.abort()
  }, [])

  const save = () => {
    if (isEmpty) return
    onSave(text)
    void imagePaste.attachCitedImages(identity, text)
  }
  const placeholder = isMobile
    ? t('inlineComment.input.placeholderShort')
    : t('inlineComment.input.placeholder', { shortcut: formatShortcutBinding('enter') })
  return (
    // With ":focus-within" Chromium would forget the focus when the lines around it are drawn anew.
    <div
      ref={formRef}
      role="group"
      aria-label={t('inlineComment.input.label', { lines: range })}
      data-comment-input="true"
      data-comment-id={id}
      className="rounded-lg border border-border-strong bg-background font-sans text-ui has-focus:border-primary"
      onMouseDown={keepFocusInside}
      {...keepFocus}
    >
      <CommentEditorInput
        identity={identity}
        value={text}
        enterSubmits={(key) => !isMobile || isHardwareKey(key)}
        takesFocus={takesFocus}
        imagePaste={imagePaste}
        placeholder={placeholder}
        aria-label={t('inlineComment.input.label', { lines: range })}
        maxLines={8}
        className="relative px-3 pt-2 pb-1 [&_.cm-placeholder]:whitespace-normal!"
        onChange={(next) => writeOpenComment(id, next)}
        onSubmit={save}
        onCancel={onCancel}
      />
      <div className="mv-touch-buttons flex flex-wrap items-center justify-end gap-1.5 ps-3 pe-1.5 pb-1.5">
        <span className="min-w-0 flex-1 truncate text-meta text-muted-foreground">{range}</span>
        <Button variant="ghost" size="xs" onClick={onCancel}>
          {t('inlineComment.actions.cancel')}
        </Button>
        <Button size="xs" disabled={isEmpty} onClick={save}>
          {t(savedText === undefined ? action : 'inlineComment.actions.save')}
        </Button>
      </div>
    </div>
  )
}
