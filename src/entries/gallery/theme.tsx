/*
 * Draws the theme in pieces, from cards for choosing one to a swatch for each of its colours.
 * Colours arrive by two routes: `Surfaces`, `States` and `Rows` use utility classes, while
 * `ThemeCard` and `Variables` read values from theme objects, and `Code` mixes such values with
 * CSS variables. Choices made in `Themes` go to the theme system and those in `Fonts` to the UI
 * store, so they reach beyond their sections.
 */
import type { ReactNode } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { AppFontProvider, useAppFontEffects } from '../../theme/fonts/app-fonts'
import { useI18n } from '../../i18n/i18n-provider'
import { readWords, type Words } from '../../i18n/words'
import { monoFontOptions, uiFontOptions } from '../../theme/fonts/font-options'
import type { ExpandedTheme } from '../../theme/theme-definition'
import { useThemeSystem } from '../../theme/theme-system'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Themes and text',
  sections: [
    { title: 'Themes', render: Themes },
    { title: 'Text on surfaces', render: Surfaces },
    { title: 'Accent and states', render: States },
    { title: 'Rows', render: Rows },
    { title: 'Code', render: Code },
    { title: 'Text sizes', render: TextSizes },
    { title: 'Fonts, text size and density', render: Fonts },
    { title: 'Every colour', render: Variables },
  ],
}

// ---- themes

function Themes() {
  // A card is marked as current by object identity, so `currentTheme` has to be the very object
  // that stands in `availableThemes`. A copy with the same id would leave its card unmarked.
  const { availableThemes, currentTheme, setTheme, themeMode, setThemeMode } = useThemeSystem()
  return (
    <>
      <div className="flex gap-1">
        {(['system', 'light', 'dark'] as const).map((mode) => (
          <Button key={mode} variant="chip" size="xs" aria-pressed={mode === themeMode} onClick={() => setThemeMode(mode)}>
            {mode}
          </Button>
        ))}
      </div>
      <div className="grid grid-cols-[repeat(auto-fill,minmax(10rem,1fr))] gap-3">
        {availableThemes.map((theme) => (
          <ThemeCard
            key={theme.metadata.id}
            theme={theme}
            isCurrent={theme === currentTheme}
            onChoose={() => setTheme(theme.metadata.id)}
          />
        ))}
      </div>
    </>
  )
}

/**
 * The card's own colours are set as inline styles from the `theme` passed in, because fixed
 * utility classes can't tell one card's theme from another's.
 */
function ThemeCard({ theme, isCurrent, onChoose }: { theme: ExpandedTheme; isCurrent: boolean; onChoose: () => void }) {
  const { surface, primary, status, syntax, interactive } = theme.colors
  // Keyed by index below, since a theme may use one colour for two of these and the colour would
  // then be a duplicate key.
  const marks = [primary.base, syntax.base.keyword, syntax.base.string, syntax.base.function, status.error]
  return (
    <button
      type="button"
      aria-pressed={isCurrent}
      onClick={onChoose}
      className={mergeClassNames('overflow-hidden rounded-lg border text-start', isCurrent && 'outline-2 outline-offset-2 outline-focus')}
      style={{ background: surface.background, color: surface.foreground, borderColor: interactive.borderHover }}
    >
      <span className="flex h-16">
        <span className="w-1/4" style={{ background: surface.muted, borderInlineEnd: `1px solid ${interactive.border}` }} />
        <span className="flex grow items-center justify-center gap-1.5">
          {marks.map((color, index) => (
            <span key={index} className="size-3 rounded-full" style={{ background: color }} />
          ))}
        </span>
      </span>
      <span className="block px-2.5 py-2" style={{ background: surface.elevated }}>
        {theme.metadata.name}
      </span>
    </button>
  )
}

// ---- surfaces, states, rows

const surfaces = {
  background: 'bg-background',
  muted: 'bg-muted',
  subtle: 'bg-subtle',
  elevated: 'bg-elevated',
  message: 'bg-chat-user-message',
}

/**
 * The class names stand whole in `surfaces` because Tailwind finds classes by scanning the source
 * for complete strings; a name put together at run time would get no CSS. The faint line is left
 * out on `message`, so that surface carries three texts and the others four.
 */
function Surfaces() {
  return (
    <div className="grid grid-cols-[repeat(auto-fill,minmax(9.5rem,1fr))] gap-3">
      {Object.entries(surfaces).map(([name, className]) => (
        <div key={name} className={mergeClassNames('rounded-lg border p-3', className)}>
          <p className="font-medium">{name}</p>
          <p className="text-muted-foreground">What stands by</p>
          {name !== 'message' && <p className="text-meta text-faint-foreground tabular-nums">12:45, 3 files</p>}
          <p className="text-link underline">A link</p>
        </div>
      ))}
    </div>
  )
}

/**
 * Three looks for each state, in this order: filled, text alone, tinted. The class string is also
 * the React key in `States`, so the strings within one list must differ.
 */
const states = {
  accent: ['bg-primary text-primary-foreground', 'text-primary', 'bg-primary/15 text-primary'],
  error: ['bg-error text-error-foreground', 'text-error', 'border border-error-border bg-error-background text-error'],
  warning: ['bg-warning text-warning-foreground', 'text-warning', 'border border-warning-border bg-warning-background text-warning'],
  success: ['bg-success text-success-foreground', 'text-success', 'border border-success-border bg-success-background text-success'],
  info: ['bg-info text-info-foreground', 'text-info', 'border border-info-border bg-info-background text-info'],
}

function States() {
  return (
    <div className="flex flex-col gap-2">
      {Object.entries(states).map(([name, looks]) => (
        <div key={name} className="flex gap-2">
          {looks.map((className) => (
            <span key={className} className={mergeClassNames('w-28 rounded-md px-2.5 py-1', className)}>
              {name}
            </span>
          ))}
        </div>
      ))}
    </div>
  )
}

/**
 * Fixed classes hold a row in a state that would otherwise need a pointer or a press. The keys
 * double as text: `pressed` gives "A session pressed".
 */
const rows = {
  'as it stands': '',
  'pointed at': 'bg-hover',
  pressed: 'bg-active',
  chosen: 'bg-selection text-selection-foreground',
}

/**
 * Runs the four looks on two surfaces, eight rows in all, so a highlight that can't be told from
 * one of the backgrounds shows up.
 */
function Rows() {
  return (
    <div className="flex flex-wrap gap-3">
      {['bg-muted', 'bg-elevated'].map((surface) => (
        <div key={surface} className={mergeClassNames('w-72 rounded-xl border p-2', surface)}>
          {Object.entries(rows).map(([name, className]) => (
            <div key={name} className={mergeClassNames('flex h-8 items-center gap-2 rounded-md px-2', className)}>
              <span className="size-2 rounded-full bg-primary" />
              <span className="grow truncate">A session {name}</span>
              <span className="text-muted-foreground">main</span>
              <span className="text-micro text-faint-foreground tabular-nums">0:42</span>
            </div>
          ))}
        </div>
      ))}
    </div>
  )
}

// ---- code

type Token = [kind: string, text: string]

/**
 * A small diff cut into tokens by hand, so no highlighter has to run. Each `kind` becomes the end
 * of a variable name: `keyword` is painted with `--syntax-keyword`, and a kind without such a
 * variable would take the inherited colour. Indentation lies inside the first token of a line and
 * survives because `<pre>` keeps spaces.
 */
const sample: { mark: ' ' | '+' | '-'; tokens: Token[] }[] = [
  { mark: ' ', tokens: [['comment', '// Stores a file under a key.']] },
  {
    mark: ' ',
    tokens: [
      ['keyword', 'export async function '],
      ['function', 'upload'],
      ['punctuation', '('],
      ['parameter', 'file'],
      ['operator', ': '],
      ['type', 'Blob'],
      ['punctuation', ') {'],
    ],
  },
  {
    mark: '-',
    tokens: [
      ['keyword', '  return '],
      ['variable', 'store'],
      ['punctuation', '.'],
      ['method', 'put'],
      ['punctuation', '(key, file)'],
    ],
  },
  {
    mark: '+',
    tokens: [
      ['keyword', '  await '],
      ['function', 'wait'],
      ['punctuation', '('],
      ['number', '400'],
      ['punctuation', ') '],
      ['comment', '// a short while'],
    ],
  },
  {
    mark: '+',
    tokens: [
      ['variable', '  log'],
      ['punctuation', '.'],
      ['method', 'warn'],
      ['punctuation', '('],
      ['string', "'upload failed'"],
      ['punctuation', ')'],
    ],
  },
]

/**
 * Line numbers are the index plus 40, so the five lines read 40 to 44, removed and added ones
 * alike. `dir="ltr"` keeps code running left to right even on a right-to-left page, and `tabIndex`
 * lets the keyboard reach the box to scroll it.
 */
function Code() {
  const { highlights } = useThemeSystem().currentTheme.colors.syntax
  // Looked up by the diff mark. An unchanged line gets `undefined`, for which React sets no style,
  // so the background of the `<pre>` shows through.
  const areas = { ' ': undefined, '+': highlights.diffAddedBackground, '-': highlights.diffRemovedBackground }
  const marks = { ' ': undefined, '+': highlights.diffAdded, '-': highlights.diffRemoved }
  return (
    <pre dir="ltr" className="overflow-x-auto rounded-lg border bg-code-background py-2 font-mono text-code" tabIndex={0}>
      <div className="w-max min-w-full">
        {sample.map(({ mark, tokens }, index) => (
          <div key={index} className="flex" style={{ background: areas[mark] }}>
            <span className="w-11 pe-3 text-end" style={{ color: 'var(--syntax-line-number)' }}>
              {index + 40}
            </span>
            <span className="w-4" style={{ color: marks[mark] }}>
              {mark}
            </span>
            {tokens.map(([kind, text], position) => (
              <span key={position} style={{ color: `var(--syntax-${kind})` }}>
                {text}
              </span>
            ))}
          </div>
        ))}
      </div>
    </pre>
  )
}

// ---- text

const sizes = {
  'text-title': 'Where shall we begin?',
  'text-markdown': 'Reading text: the upload gives up on the first error, whatever it is.',
  'text-ui-header': 'The heading of a panel',
  'text-ui': 'Interface text',
  'text-meta': 'What stands by',
  'text-micro': 'Times and counts',
  'font-mono text-code': 'const answer = 42',
}

/**
 * Each key is both the class applied and the label shown, so a renamed class changes the two
 * together.
 */
function TextSizes() {
  return (
    <dl className="grid grid-cols-[9rem_1fr] items-baseline gap-x-4 gap-y-2">
      {Object.entries(sizes).map(([className, text]) => (
        <Sample key={className} name={className}>
          <span className={className}>{text}</span>
        </Sample>
      ))}
    </dl>
  )
}

/**
 * Returns a fragment because `<dt>` and `<dd>` have to be direct children of the grid in
 * `TextSizes`. A wrapper element would put both into one cell and upset the two columns.
 */
function Sample({ name, children }: { name: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-meta text-muted-foreground">{name}</dt>
      <dd>{children}</dd>
    </>
  )
}

/**
 * The percentage is the id and also what goes to the store: "Text 120 %" calls `setFontSize(120)`.
 * A stored size that isn't in this list leaves all four buttons unpressed.
 */
const textSizes = [80, 100, 120, 150].map((size) => ({ id: size, label: { text: `Text ${size} %` } }))
/**
 * Built like `textSizes`, but chosen through `setPadding`: "Space 60 %" stores 60.
 */
const densities = [60, 100, 140].map((size) => ({ id: size, label: { text: `Space ${size} %` } }))

/**
 * Nothing is kept in the component. `useUIStore` gives each value with its setter, a press writes
 * to the store, and the changed value comes back through the same hook to move the pressed mark.
 */
function Fonts() {
  useAppFontEffects()
  const { uiFont, monoFont, fontSize, padding, setUiFont, setMonoFont, setFontSize, setPadding } = useUIStore()
  return (
    <AppFontProvider>
      <Options options={uiFontOptions} value={uiFont} onChoose={setUiFont} />
      <Options options={monoFontOptions} value={monoFont} onChoose={setMonoFont} />
      <Options options={textSizes} value={fontSize} onChoose={setFontSize} />
      <Options options={densities} value={padding} onChoose={setPadding} />
    </AppFontProvider>
  )
}

/**
 * `Id` ties list, value and callback together: with numeric ids `onChoose` receives a number, so a
 * store setter can be passed straight in.
 */
type OptionsProps<Id> = { options: readonly { id: Id; label: Words }[]; value: Id; onChoose: (id: Id) => void }

/**
 * Acts as a single choice: pressing the button that is already chosen calls `onChoose` with the
 * same id again and clears nothing. `Id` is limited to strings and numbers because it also serves
 * as the React key.
 */
function Options<Id extends string | number>({ options, value, onChoose }: OptionsProps<Id>) {
  const { t } = useI18n()
  return (
    <div className="flex flex-wrap gap-1">
      {options.map(({ id, label }) => (
        <Button key={id} variant="chip" size="xs" aria-pressed={id === value} onClick={() => onChoose(id)}>
          {readWords(label, t)}
        </Button>
      ))}
    </div>
  )
}

// ---- all variables

function Variables() {
  // Walks the theme object itself, so a colour added to one of these groups turns up without a
  // change here.
  const { primary, surface, interactive, status, pr, syntax } = useThemeSystem().currentTheme.colors
  // `syntax` is nested, and the swatches need flat pairs of name and colour. Tokens are spread
  // after the base, so a name found in both shows the token's value, and labels read
  // `syntax.keyword` without the level between. The highlights form a group of their own.
  const groups = { primary, surface, interactive, status, pr, syntax: { ...syntax.base, ...syntax.tokens }, highlights: syntax.highlights }
  return Object.entries(groups).map(([group, colors]) => (
    <div key={group} className="grid grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-x-3 gap-y-1">
      {Object.entries(colors).map(([name, color]) => (
        <div key={name} className="flex items-center gap-2 text-meta">
          <span className="size-5 shrink-0 rounded-sm border" style={{ background: color }} />
          <span className="truncate">{`${group}.${name}`}</span>
        </div>
      ))}
    </div>
  ))
}
