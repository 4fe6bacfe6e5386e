/*
 * Offers the choices for a project's look: colour, symbol and image. Colour and symbol only report
 * what was picked through onChange and keep no state, so the parent has to pass the new value
 * back. The image choice instead calls the server itself and keeps just whether a change is
 * running and what went wrong. The lists of colours and symbols share one radio button component.
 */
import { useId, useRef, useState, type ReactNode } from 'react'
import { projectIconTypes } from '../../contract/projects'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Icon } from '../../ui/icons/icon'
import { isHexColor, projectColorOptions, projectSymbolOptions } from './project-appearance'
import { discoverProjectIcon, removeProjectIcon, uploadProjectIcon, type IconChange, type IconDiscovery } from './project-icons'
import type { ProjectRecord } from './project-records'

// What a project can look like, for wherever its look is chosen.

export function ProjectColorChoices({ color, onChange }: { color: string | null; onChange(color: string | null): void }) {
  const { t } = useI18n()
  // The name of the radio group: unique, so that a second list on the same page doesn't take away
  // this one's selection.
  const group = useId()
  // The comparison is exact: any colour that differs from the offered ones, even just in upper or
  // lower case, is shown as the user's own.
  const isOwn = color !== null && !projectColorOptions.some((option) => option.color === color)
  /** The last colour that was tried there, not each on the way. */
  const listen = (field: HTMLInputElement) => {
    // The field is uncontrolled and has the colour as its key: a colour set from elsewhere mounts
    // a new field, which is how the new default value gets in.
    const choose = () => onChange(field.value)
    // React's onChange follows the input event, which fires all along while the user drags through
    // the picker. Hence the native change event.
    field.addEventListener('change', choose)
    // React runs this when the field goes or gets a newer listen, so that no listener with an
    // outdated onChange stays behind.
    return () => field.removeEventListener('change', choose)
  }
  const own = t('sessions.sidebar.projectEdit.color.own')
  return (
    <div className="flex flex-wrap gap-1">
      <Choice group={group} name={t('sessions.sidebar.projectEdit.color.none')} isChosen={color === null} onChoose={() => onChange(null)}>
        <Icon name="close-circle" />
      </Choice>
      {projectColorOptions.map(({ key, color: swatch }) => (
        <Choice
          key={key}
          group={group}
          name={t(`sessions.sidebar.projectEdit.color.${key}`)}
          isChosen={swatch === color}
          onChoose={() => onChange(swatch)}
        >
          <span className="size-4 rounded-full" style={{ background: swatch }} />
        </Choice>
      ))}
      <label title={own} className={`${choiceClasses} ${isOwn ? chosenClasses : ''}`}>
        {isOwn ? <span className="size-4 rounded-full" style={{ background: color }} /> : <Icon name="add" />}
        <input
          key={color}
          ref={listen}
          type="color"
          aria-label={own}
          defaultValue={color && isHexColor(color) ? color : undefined}
          className="absolute size-full opacity-0"
        />
      </label>
    </div>
  )
}

/** Without a symbol the project has the first letter of its name. */
export function ProjectSymbolChoices({ icon, label, onChange }: { icon?: string; label: string; onChange(icon: string | null): void }) {
  const { t } = useI18n()
  const group = useId()
  return (
    <div className="flex flex-wrap gap-1">
      <Choice group={group} name={t('sessions.sidebar.projectEdit.icon.letter')} isChosen={!icon} onChoose={() => onChange(null)}>
        <span aria-hidden="true" className="font-semibold">
          {[...label][0]?.toUpperCase()}
        </span>
      </Choice>
      {projectSymbolOptions.map(({ key, icon: symbol }) => {
        // With the cast the compiler no longer checks this key: each symbol option needs a text
        // under its own key.
        const name = t(`sessions.sidebar.projectEdit.icon.${key}` as TranslationKey)
        return (
          <Choice key={key} group={group} name={name} isChosen={key === icon} onChoose={() => onChange(key)}>
            <Icon name={symbol} />
          </Choice>
        )
      })}
    </div>
  )
}

/**
 * The label must be positioned: the invisible input lies absolutely over all of it, takes the
 * clicks and the focus, and has its outline drawn on the label.
 */
const choiceClasses =
  'relative grid size-7 place-items-center rounded-md text-muted-foreground outline-focus hover:bg-hover active:bg-active ' +
  'has-focus-visible:outline-2 pointer-coarse:size-touch'
const chosenClasses = 'bg-selection text-foreground inset-ring inset-ring-border-strong'

type ChoiceProps = { group: string; name: string; isChosen: boolean; onChoose(): void; children: ReactNode }

/**
 * A real radio button under a drawn face, so the browser provides the arrow keys within the group.
 * Picking what is already chosen doesn't call onChoose.
 */
function Choice({ group, name, isChosen, onChoose, children }: ChoiceProps) {
  return (
    <label title={name} className={`${choiceClasses} ${isChosen ? chosenClasses : ''}`}>
      {children}
      <input type="radio" name={group} aria-label={name} checked={isChosen} className="absolute size-full opacity-0" onChange={onChoose} />
    </label>
  )
}

/** The image lies on the server: it changes at once. */
export function ProjectImageChoice({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  const fileRef = useRef<HTMLInputElement>(null)
  const [state, setState] = useState<{ isBusy: boolean; problem?: string }>({ isBusy: false })
  // Takes a change that has already been started. It must settle with a result, failures included
  // as ok: false, because a rejection would skip the last setState and leave the buttons busy.
  const run = async (change: Promise<IconChange | IconDiscovery>) => {
    // Leaving out the problem also clears the message of the attempt before.
    setState({ isBusy: true })
    const result = await change
    // A search can succeed and still find nothing. The server's reason only decides that a message
    // is shown; its words are the translated ones.
    const reason = 'reason' in result && result.reason ? t('sessions.sidebar.projectEdit.image.notFound') : undefined
    setState({ isBusy: false, problem: result.ok ? reason : result.error })
  }
  const remove = async () => {
    // An icon that was found in the project can be found again.
    const isLost = project.iconImage?.source === 'custom'
    const question = {
      title: t('sessions.sidebar.projectEdit.image.removeQuestion'),
      action: t('sessions.sidebar.projectEdit.image.remove'),
    }
    // The question comes only for a custom image; for any other source the condition holds at once
    // and the removal starts. A refused question changes nothing.
    if (!isLost || (await confirmQuestion.ask({ ...question, destructive: true }))) void run(removeProjectIcon(project.id))
  }
  // The first button is only aria-disabled while busy, which lets it keep the focus after the file
  // dialog, so its click handler has to check isBusy itself.
  return (
    <div className="flex flex-wrap gap-1">
      <Button variant="outline" size="sm" aria-disabled={state.isBusy} onClick={() => !state.isBusy && fileRef.current?.click()}>
        {t('sessions.sidebar.projectEdit.image.choose')}
      </Button>
      {project.iconImage ? (
        <Button variant="ghost" size="sm" disabled={state.isBusy} onClick={() => void remove()}>
          {t('sessions.sidebar.projectEdit.image.remove')}
        </Button>
      ) : (
        <Button variant="ghost" size="sm" disabled={state.isBusy} onClick={() => void run(discoverProjectIcon(project.id))}>
          {t('sessions.sidebar.projectEdit.image.discover')}
        </Button>
      )}
      <input
        ref={fileRef}
        hidden
        type="file"
        accept={projectIconTypes.join()}
        onChange={({ target }) => {
          const file = target.files?.[0]
          // Without a file nothing is started, and the last message stays.
          if (file) void run(uploadProjectIcon(project.id, file))
          // Choosing the same file again counts as a change only if the field was emptied. The
          // file was taken out before.
          target.value = ''
        }}
      />
      {state.problem && (
        <p role="alert" className="w-full text-meta text-error">
          {state.problem}
        </p>
      )}
    </div>
  )
}
