/*
 * Draws the path of an open file and the buttons for it. The component keeps no state of its own:
 * the owner passes in what is current, and each button reports the wanted value back through a
 * callback. Lists and nulls decide which buttons exist, so the owner offers or withdraws an action
 * by changing the props. Shortcuts in the tooltips come from the user's settings.
 */
import { PathTitle } from '../../ui/text/path-title'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { getShortcutBinding, type ShortcutActionId } from '../../shell/shortcuts/actions'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import type { IconName } from '../../ui/icons/icon-sprite'
import { keepWriter } from '../../ui/keep-focus'
import { PanelToolbar } from '../../ui/panel-toolbar'
import type { FileEditor } from '../../kit/files/file-editors'
import { EditPreviewToggle } from '../editor/edit-preview-toggle'
import { overlayOpener } from './text/editor-overlay'
import type { FileAid } from './text/text-editor'

/**
 * The toggle appears when a mode is given, and asks for the other of the two.
 */
export type FileMode = 'edit' | 'preview'

/**
 * Actions that can be null are hidden then, not disabled. The lists may be empty, which leaves
 * their buttons out.
 */
type FileToolbarProps = {
  /** Seen from the workspace. */
  path: string
  /**
   * Passed on to PathTitle together with the path.
   */
  title: string
  /** Null: it has only one. */
  mode: FileMode | null
  /**
   * Gets the mode to change to, not the present one.
   */
  onModeChange: (mode: FileMode) => void
  /** The editors of extensions, beside the usual one. */
  editors: readonly FileEditor[]
  /**
   * Null while none of the editors above is in use, so none of their buttons is pressed.
   */
  editorId: string | null
  /**
   * Pressing the button of the current editor gives null, which leads back to the usual one.
   * Pressing another gives its id.
   */
  onEditorChange: (id: string | null) => void
  /** What can be used in this form of the file. */
  aids: readonly FileAid[]
  /**
   * One at a time, as it is a single value: opening the search while the symbols are open replaces
   * them.
   */
  aid: FileAid | null
  /**
   * Gets null when the button of the open aid is pressed again.
   */
  onAidChange: (aid: FileAid | null) => void
  /**
   * Shows the note even when onSave is null. The button needs both.
   */
  isUnsaved: boolean
  /** Null while the user has something else to decide. */
  onSave: (() => void) | null
  /**
   * Disables the save button but leaves it in place, so a second click during a save does nothing.
   */
  isSaving: boolean
  /** Null while nothing is selected. */
  onQuote: (() => void) | null
  /** Null where there are no lines. */
  onComment: (() => void) | null
}

/**
 * The satisfies clause makes a new aid without an entry here a type error, and still checks that
 * icon, label and action are known names.
 */
const aidButtons = {
  find: { icon: 'search', label: 'filesView.actions.find', action: 'find_in_file' },
  symbols: { icon: 'braces', label: 'filesView.actions.symbols', action: 'open_document_symbols' },
  line: { icon: 'corner-down-right', label: 'filesView.actions.goToLine', action: 'open_go_to_line' },
} satisfies Record<FileAid, { icon: IconName; label: TranslationKey; action: ShortcutActionId }>

/** The row above a file: where it lies, and what can be done with it. */
export function FileToolbar(props: FileToolbarProps) {
  const {
    path,
    title,
    mode,
    onModeChange,
    aids,
    aid,
    onAidChange,
    isUnsaved,
    isSaving,
    onSave,
    onQuote,
    onComment,
    editors,
    editorId,
    onEditorChange,
  } = props
  const { t } = useI18n()
  // Read through the hook, so the tooltips are drawn anew when the user changes a shortcut.
  const overrides = useUIStore((state) => state.shortcutOverrides)
  // Puts the keys after the label, as in 'Find Ctrl+F' for a binding written that way. It goes
  // into the tooltip, while the label stays without keys.
  const withKeys = (label: string, action: ShortcutActionId) =>
    [label, formatShortcutBinding(getShortcutBinding(action, overrides))].join(' ')
  // The first part takes the free width and may shrink down to its minimum, and the second stays
  // at the end. If both don't fit, the toolbar may wrap.
  return (
    <PanelToolbar canWrap className="ps-3 max-sm:ps-2">
      {/* What comes and goes while somebody writes takes its room from the path: a row more would move the text. */}
      <div className="@container flex min-h-7 min-w-32 flex-1 items-center gap-1 max-sm:gap-0 pointer-coarse:min-h-11">
        <PathTitle path={path} title={title} />
        {/* The button says as much. */}
        {isUnsaved && (
          <span className="me-1 text-meta whitespace-nowrap text-muted-foreground @max-xs:hidden">{t('filesView.state.unsaved')}</span>
        )}
        {isUnsaved && onSave && (
          <Button variant="outline" size="xs" className="me-1" disabled={isSaving} onMouseDown={keepWriter} onClick={onSave}>
            {t('filesView.actions.save')}
          </Button>
        )}
        {onQuote && <IconButton icon="double-quotes-l" label={t('filesView.actions.quote')} onClick={onQuote} />}
      </div>
      <div className="ms-auto flex flex-wrap items-center justify-end gap-1 max-sm:gap-0">
        {onComment && (
          <IconButton
            icon="chat-1"
            label={t('filesView.actions.comment')}
            tooltip={withKeys(t('filesView.actions.comment'), 'comment_on_lines')}
            onClick={onComment}
          />
        )}
        {aids.map((name) => (
          <IconButton
            key={name}
            icon={aidButtons[name].icon}
            label={t(aidButtons[name].label)}
            tooltip={withKeys(t(aidButtons[name].label), aidButtons[name].action)}
            className="aria-pressed:bg-selection aria-pressed:text-selection-foreground"
            aria-pressed={aid === name}
            onClick={() => onAidChange(aid === name ? null : name)}
            {...overlayOpener}
          />
        ))}
        {editors.map(({ id, label }) => (
          <IconButton
            key={id}
            icon="puzzle"
            label={t('filesView.fileEditor.openWith', { name: label })}
            className="aria-pressed:bg-selection aria-pressed:text-selection-foreground"
            aria-pressed={editorId === id}
            onClick={() => onEditorChange(editorId === id ? null : id)}
          />
        ))}
        {mode && <EditPreviewToggle currentMode={mode} onToggle={() => onModeChange(mode === 'edit' ? 'preview' : 'edit')} />}
      </div>
    </PanelToolbar>
  )
}
