/*
 * Draws the bar above a walkthrough: a menu with the scopes of the working tree, a popover for
 * model and language, and one button that either cancels the writing or asks for another tour. The
 * source and its entry come in as props, and a new source or a wish to generate goes back through
 * callbacks. Cancelling and the choice of language skip the parent and go straight to the stores,
 * keyed by the same folder and source. Nothing is held in local state, so what is drawn follows
 * from the props, the stores and the window's language.
 */
import type { WalkthroughSource } from '../../contract/walkthroughs'
import { useI18n } from '../../i18n/i18n-provider'
import { languageLabelKeys } from '../../i18n/locales'
import { type Locale, supportedLocales } from '../../lib/locales'
import type { Translate } from '../../i18n/translate'
import { pullLabel } from '../../shell/branch-pulls'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { PanelToolbar } from '../../ui/panel-toolbar'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { formatBranchRefLabel } from '../comparisons/comparison'
import { TourModelField } from './tour-model-field'
import { chooseForTour, useTourChoice } from './walkthrough-choices-store'
import { cancelTour, type WalkthroughEntry } from './walkthrough-store'

/**
 * `entry` has to be the one held for this very `folder` and `source`: the cancel button is shown
 * by the entry's status but finds its request through the other two.
 */
type TourToolbarProps = {
  folder: string
  source: WalkthroughSource
  entry: WalkthroughEntry
  hasTour: boolean
  onSourceChange: (source: WalkthroughSource) => void
  onGenerate: () => void
}

/**
 * Gives the menu its entries and their order, and the type that a picked value is cast to. A scope
 * added here also needs a text under `walkthrough.target.`, since the key is put together from it.
 */
const scopes = ['all', 'staged', 'working'] as const

/** Which change is explained, by whom and in which language. */
export function TourToolbar({ folder, source, entry: { status, result }, hasTour, onSourceChange, onGenerate }: TourToolbarProps) {
  const { t } = useI18n()
  const label = describeSource(source, t)
  // Cancelling still counts as writing, so the cancel button stays in place, disabled, until the
  // status moves on, and the button for another tour can't appear meanwhile. A plain `loading`
  // doesn't count.
  const isWriting = status === 'generating' || status === 'cancelling'
  // Without one the view itself asks for it.
  const canGenerate = hasTour && result?.readiness.ready === true
  // For a commit, a pull request or a branch no scope is checked in the menu, and picking one
  // replaces that source with the working tree.
  return (
    <PanelToolbar role="toolbar" aria-label={t('walkthrough.toolbar')}>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button
            variant="ghost"
            size="sm"
            aria-label={t('walkthrough.target.label', { target: label })}
            className="min-w-0 shrink gap-1 px-2 text-foreground"
          >
            <bdi className="truncate">{label}</bdi>
            <Icon name="arrow-down-s" className="text-muted-foreground" />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start">
          <DropdownMenuRadioGroup
            value={source.kind === 'working-tree' ? source.scope : ''}
            onValueChange={(scope) => onSourceChange({ kind: 'working-tree', scope: scope as (typeof scopes)[number] })}
          >
            {scopes.map((scope) => (
              <DropdownMenuRadioItem key={scope} value={scope} closeOnClick>
                {t(`walkthrough.target.${scope}`)}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        </DropdownMenuContent>
      </DropdownMenu>
      <span className="flex-1" />
      <Popover>
        <PopoverTrigger asChild>
          <IconButton icon="equalizer-2" label={t('walkthrough.options.label')} />
        </PopoverTrigger>
        <PopoverContent align="end" aria-label={t('walkthrough.options.label')} className="flex w-72 flex-col gap-3">
          <Field label={t('walkthrough.options.model')}>
            <TourModelField {...{ folder, source }} />
          </Field>
          <Field label={t('walkthrough.options.language')}>
            <LanguageField {...{ folder, source }} />
          </Field>
        </PopoverContent>
      </Popover>
      {isWriting && (
        <Button variant="outline" size="sm" disabled={status === 'cancelling'} onClick={() => void cancelTour(folder, source)}>
          {t('walkthrough.action.cancel')}
        </Button>
      )}
      {!isWriting && canGenerate && (
        <Button variant="outline" size="sm" onClick={onGenerate}>
          {t('walkthrough.action.generateAgain')}
        </Button>
      )}
    </PanelToolbar>
  )
}

/**
 * Narrows the source by its kind. What is left after the three checks is a comparison of branches,
 * the one that has a base and a head.
 */
function describeSource(source: WalkthroughSource, t: Translate): string {
  if (source.kind === 'working-tree') return t(`walkthrough.target.${source.scope}`)
  if (source.kind === 'commit') return t('walkthrough.target.commit', { hash: source.hash.slice(0, 8) })
  if (source.kind === 'pull') {
    const {
      context: { provider },
      number,
    } = source
    return t('walkthrough.target.pull', { provider, reference: pullLabel({ provider, number }) })
  }
  // `||` lets an empty base name fall back to the ref as well. A ref of 40 or more lowercase hex
  // digits is cut to its first 8, and another one is formatted like the head.
  return t('walkthrough.target.branch', {
    base: source.baseName || describeBase(source.baseRef),
    head: formatBranchRefLabel(source.headRef),
  })
}

/** The commit where the branch began, or another branch. */
const describeBase = (ref: string) => (/^[0-9a-f]{40,}$/.test(ref) ? ref.slice(0, 8) : formatBranchRefLabel(ref))

/**
 * The label is a plain span that isn't tied to the control, so a control placed here brings its
 * own accessible name, as the language select does.
 */
function Field({ label, children }: { label: string; children: React.ReactNode }) {
  return (
    <div className="flex flex-col items-start gap-1.5">
      <span className="text-meta text-muted-foreground">{label}</span>
      {children}
    </div>
  )
}

/**
 * A choice made here changes no tour that is already written or under way: `generateTour` reads
 * the language once, when it begins.
 */
function LanguageField({ folder, source }: Pick<TourToolbarProps, 'folder' | 'source'>) {
  const { t, locale } = useI18n()
  // Until a language is chosen for this change, the window's own is shown and follows it when it
  // switches.
  const { language = locale } = useTourChoice(folder, source)
  // The cast holds because the items come from `supportedLocales`. Only the language is handed
  // over, and `chooseForTour` merges it, so a model chosen earlier stays.
  return (
    <Select value={language} onValueChange={(chosen) => chooseForTour(folder, source, { language: chosen as Locale })}>
      <SelectTrigger aria-label={t('walkthrough.options.language')}>
        <SelectValue>{t(languageLabelKeys[language])}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {supportedLocales.map((known) => (
          <SelectItem key={known} value={known}>
            {t(languageLabelKeys[known])}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}
