import { z } from 'zod'

// A theme: a plain record of colours. Only the base colours must be there; the application derives the others.
// Themes come from anywhere and end up in a style sheet, so every value is checked: a colour is a colour and nothing else.

/** In bytes of UTF-8, for a theme file as well as for a theme on its way to the server. */
export const themeSizeLimit = 512 * 1024

// ---- values

const hexColor = /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i
const part = '(?:none|[+-]?(?:\\d+(?:\\.\\d+)?|\\.\\d+)(?:%|deg|g?rad|turn)?)'
const colorFunction = new RegExp(
  `^(?:(?:(?:rgb|hsl)a?|hwb|(?:ok)?lab|(?:ok)?lch)\\(\\s*|color\\(\\s*[a-z][a-z\\d-]*\\s+)${part}(?:[\\s,/]+${part}){2,3}\\s*\\)$`,
  'i',
)

/** The colours that CSS knows by name. */
const colorNames = new Set(
  (
    'aliceblue antiquewhite aqua aquamarine azure beige bisque black blanchedalmond blue blueviolet brown burlywood cadetblue ' +
    'chartreuse chocolate coral cornflowerblue cornsilk crimson cyan darkblue darkcyan darkgoldenrod darkgray darkgreen darkgrey ' +
    'darkkhaki darkmagenta darkolivegreen darkorange darkorchid darkred darksalmon darkseagreen darkslateblue darkslategray ' +
    'darkslategrey darkturquoise darkviolet deeppink deepskyblue dimgray dimgrey dodgerblue firebrick floralwhite forestgreen ' +
    'fuchsia gainsboro ghostwhite gold goldenrod gray green greenyellow grey honeydew hotpink indianred indigo ivory khaki ' +
    'lavender lavenderblush lawngreen lemonchiffon lightblue lightcoral lightcyan lightgoldenrodyellow lightgray lightgreen ' +
    'lightgrey lightpink lightsalmon lightseagreen lightskyblue lightslategray lightslategrey lightsteelblue lightyellow lime ' +
    'limegreen linen magenta maroon mediumaquamarine mediumblue mediumorchid mediumpurple mediumseagreen mediumslateblue ' +
    'mediumspringgreen mediumturquoise mediumvioletred midnightblue mintcream mistyrose moccasin navajowhite navy oldlace olive ' +
    'olivedrab orange orangered orchid palegoldenrod palegreen paleturquoise palevioletred papayawhip peachpuff peru pink plum ' +
    'powderblue purple rebeccapurple red rosybrown royalblue saddlebrown salmon sandybrown seagreen seashell sienna silver ' +
    'skyblue slateblue slategray slategrey snow springgreen steelblue tan teal thistle tomato turquoise violet wheat white ' +
    'whitesmoke yellow yellowgreen transparent currentcolor'
  ).split(' '),
)

function isColorText(text: string): boolean {
  return hexColor.test(text) || colorFunction.test(text) || colorNames.has(text.toLowerCase())
}

/** Font names that CSS itself gives a meaning lose it in quotes. */
const genericFont =
  /^(?:(?:ui-)?(?:sans-serif|serif|monospace|rounded)|system-ui|cursive|fantasy|math|emoji|-apple-system|BlinkMacSystemFont)$/

/** Takes out of a typed font name whatever could end the text it is put into. */
export function cleanFontName(name: string): string {
  return name.replace(/["'\\;{}<>\p{Cc}]/gu, '').trim()
}

/** A font list with every name cleaned and in quotes; empty when no name is left. */
export function cleanFontList(list: string): string {
  return list
    .split(',')
    .map(cleanFontName)
    .filter((name) => name !== '')
    .map((name) => (genericFont.test(name) ? name : `"${name}"`))
    .join(', ')
}

const color = z.string().max(200).trim().refine(isColorText, 'Not a colour')
const optionalColor = color.optional()
const duration = z
  .string()
  .trim()
  .regex(/^(?:\d{1,5}(?:\.\d{1,4})?|\.\d{1,4})m?s$/, 'Not a duration')
const fontList = z
  .string()
  .max(1000)
  .transform(cleanFontList)
  .refine((list) => list !== '', 'Not a list of fonts')

// ---- groups of colours

/** What a theme must give: everything else follows from these. */
export const baseColorNames = {
  primary: ['base'],
  surface: ['background', 'foreground', 'muted', 'mutedForeground', 'elevated'],
  interactive: ['border'],
  status: ['error', 'warning', 'success', 'info'],
  syntax: ['comment', 'keyword', 'string', 'number', 'function', 'variable', 'type', 'operator'],
} as const

function required<const Name extends string>(names: readonly Name[]) {
  return Object.fromEntries(names.map((name) => [name, color])) as Record<Name, typeof color>
}

function optional<const Name extends string>(...names: Name[]) {
  return Object.fromEntries(names.map((name) => [name, optionalColor])) as Record<Name, z.ZodOptional<typeof color>>
}

const colors = z.lazy(() =>
  z.object({
    primary: z.object({ ...required(baseColorNames.primary), ...optional('foreground', 'hover', 'active', 'muted') }),
    surface: z.object({ ...required(baseColorNames.surface), ...optional('elevatedForeground', 'overlay', 'subtle') }),
    interactive: z.object({
      ...required(baseColorNames.interactive),
      ...optional('borderHover', 'borderFocus', 'selection', 'selectionForeground', 'focus', 'focusRing', 'cursor', 'hover', 'active'),
    }),
    status: z.object({
      ...required(baseColorNames.status),
      ...optional('errorForeground', 'errorBackground', 'errorBorder'),
      ...optional('warningForeground', 'warningBackground', 'warningBorder'),
      ...optional('successForeground', 'successBackground', 'successBorder'),
      ...optional('infoForeground', 'infoBackground', 'infoBorder'),
    }),
    syntax: z.object({
      base: z.object({ ...required(baseColorNames.syntax), ...optional('background', 'foreground') }),
      // A token's name becomes part of a variable's name.
      tokens: z.record(z.string().regex(/^[A-Za-z][A-Za-z\d-]{0,60}$/, 'Not the name of a token'), color).optional(),
      highlights: z
        .object({
          ...optional('diffAdded', 'diffAddedBackground', 'diffRemoved', 'diffRemovedBackground'),
          ...optional('diffModified', 'diffModifiedBackground', 'lineNumber', 'lineNumberActive'),
        })
        .optional(),
    }),
    pr: z.object(optional('open', 'draft', 'blocked', 'merged', 'closed')).optional(),
    chat: z
      .object({
        ...optional('background', 'userMessage', 'userMessageBackground', 'assistantMessage', 'assistantMessageBackground'),
        ...optional('timestamp', 'divider', 'typing', 'avatarBackground', 'avatarForeground'),
        ...optional('slashCommandBackground', 'slashCommandForeground'),
        ...optional('inputWorkingBorderColor1', 'inputWorkingBorderColor2', 'inputWorkingBorderColor3'),
      })
      .optional(),
    markdown: z
      .object({
        ...optional('link', 'linkHover', 'inlineCode', 'inlineCodeBackground'),
        ...optional('blockquote', 'blockquoteBackground', 'blockquoteBorder'),
        ...optional('listMarker', 'bold', 'italic', 'strikethrough', 'hr'),
      })
      .optional(),
    tools: z
      .object({
        ...optional('border', 'icon', 'title', 'description'),
        edit: z
          .object({
            ...optional('added', 'addedBackground', 'removed', 'removedBackground'),
            ...optional('modified', 'modifiedBackground', 'lineNumber'),
          })
          .optional(),
      })
      .optional(),
  }),
)

// ---- the theme

export const themeVariant = z.enum(['light', 'dark'])
export type ThemeVariant = z.output<typeof themeVariant>

const shortText = z.string().max(200)
const name = shortText.refine((text) => text.trim() !== '', 'A name is missing')

export const themeDefinition = z.object({
  metadata: z.object({
    /** Preferences refer to a theme by it. */
    id: name,
    name,
    variant: themeVariant,
    description: z.string().max(2000).optional(),
    author: shortText.optional(),
    version: shortText.optional(),
    tags: z.array(shortText).max(50).optional(),
  }),
  colors,
  config: z
    .object({
      fonts: z.object({ sans: fontList.optional(), mono: fontList.optional(), heading: fontList.optional() }).optional(),
      transitions: z.object({ fast: duration.optional(), normal: duration.optional(), slow: duration.optional() }).optional(),
    })
    .optional(),
})
export type ThemeDefinition = z.output<typeof themeDefinition>

// ---- GET, POST /api/config/themes, DELETE /api/config/themes/{id}

export const themeList = z.object({ themes: z.array(themeDefinition) })
export const themeAnswer = z.object({ theme: themeDefinition })
export const themeDeleted = z.object({ success: z.literal(true) })

// ---- the catalogue of editor themes: GET .../catalog/search, POST .../catalog/package

/** Longer questions are no questions for a theme. */
export const longestCatalogQuery = 160

/** An extension of the editor that brings themes. It is sent back as it came to ask for its themes. */
export const themeExtension = z.looseObject({
  namespace: z.string(),
  name: z.string(),
  /** How the extension calls itself. */
  label: z.string(),
  icon: z.string().optional(),
})
export type ThemeExtension = z.output<typeof themeExtension>

export const themeCatalogAnswer = z.object({
  extensions: z.array(themeExtension),
  /** The public registry did not answer: these are only the enclosed ones. */
  isOffline: z.boolean().default(false),
  /** Only the enclosed ones can be found: no public registry is set. */
  hasRegistry: z.boolean().default(true),
})
export type ThemeCatalogAnswer = z.output<typeof themeCatalogAnswer>

/** One theme file of an extension. With `error` it can't be used. */
export const themeFile = z.object({ path: z.string(), name: z.string(), text: z.string(), error: z.string().optional() })
export type ThemeFile = z.output<typeof themeFile>

export const mostThemeFiles = 40
export const themePackageAnswer = z.object({ items: z.array(themeFile).max(mostThemeFiles) })
