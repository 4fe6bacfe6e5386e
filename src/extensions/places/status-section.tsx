/*
 * Builds the section of an extension in the work status panel: a heading that folds, the frame of
 * the extension, and the controls its page declares. The page sends these controls together with a
 * dispatch function, and a click or a choice goes back to it through that function. Few and short
 * controls stand in the heading, others in the body above the frame. The height a page asks for is
 * also kept outside the component.
 */
import { useState } from 'react'
import type { Guest } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { CollapsibleWorkStatusSection, useIsSectionOpen } from '../../kit/panels/panel-parts'
import type { WorkStatusPart, WorkStatusScope } from '../../shell/chat/work-status-parts'
import { extensionSectionId } from '../../shell/work-status-sections'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { ExtensionFrame } from '../frames/extension-frame'
import type { StatusControl } from '../frames/frame-messages'

const usualHeight = 160
/**
 * In pixels, the range in which the request of a page is held.
 */
const [lowest, highest] = [40, 480]
/** More controls, or longer ones, stand below it. */
const mostInHeading = 2
/** In letters, of all together. */
const longestInHeading = 20

/**
 * The text a control shows: the label of a button, or else the label of the chosen option. A value
 * that no option has is shown as it is.
 */
const textOf = (control: StatusControl) => {
  return control.kind === 'button' ? control.label : (control.options.find(({ value }) => value === control.value)?.label ?? control.value)
}

/**
 * Both limits must hold. 'Refresh' and 'All branches' have 7 + 12 = 19 letters and fit; three
 * controls never do, however short.
 */
const fitsHeading = (controls: readonly StatusControl[]) =>
  controls.length <= mostInHeading && controls.map(textOf).join('').length <= longestInHeading

/** What a page asked for last, so that a section which comes back has its size at once. By installation. */
const heights = new Map<string, number>()

/**
 * Each call makes a new View, and React remounts when a component type changes. Keep the result
 * while guest and icon stay the same, or the frame starts over.
 */
export function sectionOf(guest: Guest, iconSrc: string | undefined): WorkStatusPart {
  return {
    labelKey: { text: guest.statusTitle ?? guest.name },
    // Another folder gets a new section, so controls from the page of the former one do not
    // linger.
    View: (scope) => <StatusSection key={scope.directory} {...{ guest, iconSrc }} {...scope} />,
  }
}

type Controls = { controls: readonly StatusControl[]; dispatch(event: { id: string; value?: string }): void }

/** The section of an extension in the panel beside the chat. */
function StatusSection({ guest, iconSrc, sessionId, directory }: WorkStatusScope & { guest: Guest; iconSrc?: string }) {
  const { id, filesKey, name, statusTitle, statusHeight = usualHeight, statusDefaultExpanded = true, statusRequiresProject } = guest
  // Read on mount only: first what the page asked for earlier, then what the extension declares,
  // then the usual height.
  const [height, setHeight] = useState(heights.get(filesKey) ?? statusHeight)
  const [header, setHeader] = useState<Controls | null>(null)
  const sectionId = extensionSectionId(id)
  const isOpen = useIsSectionOpen(sectionId, statusDefaultExpanded)
  // This must stay below the hooks, since their number may not change between renders.
  if (statusRequiresProject && !directory) return null
  const resize = (asked: number) => {
    // A request for 20 becomes 40 and one for 900 becomes 480. The map gets the bounded value, so
    // a section that mounts again starts with it.
    const next = Math.min(highest, Math.max(lowest, asked))
    heights.set(filesKey, next)
    setHeight(next)
  }
  // A closed section shows no controls, but closing alone does not clear the header state.
  const controls = isOpen && header && header.controls.length > 0 ? <StatusControls {...header} /> : undefined
  // Decides between two places, so the controls never appear in both. Before the page has sent
  // any, neither place has something to show.
  const hasRoom = header !== null && fitsHeading(header.controls)
  return (
    <CollapsibleWorkStatusSection
      id={sectionId}
      icon="puzzle"
      iconSrc={iconSrc}
      title={statusTitle ?? name}
      control={hasRoom && controls}
      isOpenAtFirst={statusDefaultExpanded}
    >
      {!hasRoom && controls}
      <div data-guest-status-body={id} style={{ height }}>
        <ExtensionFrame
          guestId={id}
          surface="status"
          directory={directory || null}
          sessionId={sessionId}
          onResize={resize}
          // Nobody is left to hear them.
          onFailure={() => setHeader(null)}
          onStatusControls={(controls, dispatch) => setHeader({ controls, dispatch })}
        />
      </div>
    </CollapsibleWorkStatusSection>
  )
}

/**
 * Uses the same test as the section, so the row goes with the heading and the grid with the body.
 */
function StatusControls({ controls, dispatch }: Controls) {
  return (
    <div
      data-work-status-controls=""
      className={fitsHeading(controls) ? 'flex min-w-0 max-w-3/5 gap-1' : 'grid grid-cols-2 gap-1 px-2 pb-1'}
    >
      {controls.map((control) => (
        <StatusControlButton key={control.id} control={control} dispatch={dispatch} />
      ))}
    </div>
  )
}

/**
 * A button sends its id alone; a menu sends its id with the chosen value. The menu shows only its
 * value, so its accessible name adds the label.
 */
function StatusControlButton({ control, dispatch }: Pick<Controls, 'dispatch'> & { control: StatusControl }) {
  const { t } = useI18n()
  const { id, label, disabled } = control
  if (control.kind === 'button')
    return (
      <Button variant="ghost" size="sm" className="min-w-0 shrink" title={label} disabled={disabled} onClick={() => dispatch({ id })}>
        <bdi className="truncate">{label}</bdi>
      </Button>
    )
  const chosen = textOf(control)
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          className="min-w-0 shrink"
          disabled={disabled}
          aria-label={t('common.labelled', { label, value: chosen })}
        >
          <bdi className="truncate">{chosen}</bdi>
          <Icon name="arrow-down-s" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" data-work-status-popup="">
        <DropdownMenuRadioGroup value={control.value} onValueChange={(value: string) => dispatch({ id, value })}>
          {control.options.map((option) => (
            <DropdownMenuRadioItem key={option.value} value={option.value}>
              <bdi>{option.label}</bdi>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
