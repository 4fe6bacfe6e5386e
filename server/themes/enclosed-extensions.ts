/*
 * Turns four colour palettes into two theme extensions, each with a dark and a light theme. A
 * palette names colours by their role; enclose pairs two of them under one label, and
 * writeEditorTheme spreads the roles over the editor's own colour keys and syntax scopes and
 * returns JSON text. That text is written only when files() is called, while the list of
 * extensions is built once, as the module loads.
 */
import type { ThemeExtension, ThemeFile } from '../../src/contract/themes'

// Editor themes that come with the server, so that the catalogue has something to offer without a network.

type Palette = Record<
  | 'background'
  | 'side'
  | 'panel'
  | 'border'
  | 'text'
  | 'dim'
  | 'accent'
  | 'onAccent'
  | 'comment'
  | 'keyword'
  | 'string'
  | 'number'
  | 'function'
  | 'type'
  | 'error'
  | 'warning'
  | 'success'
  | 'info',
  string
>

/**
 * Each surface is a little lighter than the last, from background over side and panel to border.
 * onAccent repeats the background, so text on a button is as dark as the page.
 */
const kelplineDark: Palette = {
  background: '#121e22',
  side: '#162226',
  panel: '#1c282c',
  border: '#223135',
  text: '#dde6ea',
  dim: '#99a7ac',
  accent: '#5dcbd1',
  onAccent: '#121e22',
  comment: '#849499',
  keyword: '#84b7f9',
  string: '#72c9a4',
  number: '#eba16e',
  function: '#5fc4dc',
  type: '#c3b668',
  error: '#f5837c',
  warning: '#e5ab66',
  success: '#87c788',
  info: '#77b6e1',
}

/**
 * Here onAccent is white instead of the background colour, as the accent is dark.
 */
const kelplineLight: Palette = {
  background: '#f1f8fb',
  side: '#e6f3f7',
  panel: '#fafcfd',
  border: '#d7e6eb',
  text: '#1d2b30',
  dim: '#516268',
  accent: '#00677a',
  onAccent: '#ffffff',
  comment: '#5b6a6f',
  keyword: '#285994',
  string: '#00694a',
  number: '#854408',
  function: '#00657b',
  type: '#655800',
  error: '#a72629',
  warning: '#874e00',
  success: '#2c6a31',
  info: '#176490',
}

/**
 * error, warning, success and info are the same as in kelplineDark, and the light pair shares its
 * four as well. A change to one of them has to be made in both palettes to keep them alike.
 */
const brasslightDark: Palette = {
  background: '#1e1815',
  side: '#221c19',
  panel: '#28221e',
  border: '#322925',
  text: '#e9e3e0',
  dim: '#aba39e',
  accent: '#eca161',
  onAccent: '#1e1815',
  comment: '#988f8a',
  keyword: '#f79686',
  string: '#b2bc70',
  number: '#d99dd3',
  function: '#daab69',
  type: '#69c7c1',
  error: '#f5837c',
  warning: '#e5ab66',
  success: '#87c788',
  info: '#77b6e1',
}

const brasslightLight: Palette = {
  background: '#faf6f3',
  side: '#f6eeea',
  panel: '#fdfbfb',
  border: '#eae1dc',
  text: '#2f2723',
  dim: '#675d57',
  accent: '#925019',
  onAccent: '#ffffff',
  comment: '#6e6561',
  keyword: '#8f382d',
  string: '#575e0a',
  number: '#774272',
  function: '#784e00',
  type: '#006763',
  error: '#a72629',
  warning: '#874e00',
  success: '#2c6a31',
  info: '#176490',
}

type EnclosedExtension = { extension: ThemeExtension; files(): ThemeFile[] }

/**
 * The label in lower case becomes the name and part of both paths: Kelpline gives
 * ./themes/kelpline-dark.json. A label with a space would carry it into the path.
 */
function enclose(label: string, dark: Palette, light: Palette): EnclosedExtension {
  const name = label.toLowerCase()
  return {
    extension: { namespace: 'morvalen', name, label },
    // Each call writes both texts anew, so callers share no array.
    files: () => [
      { path: `./themes/${name}-dark.json`, name: `${label} Dark`, text: writeEditorTheme(`${label} Dark`, 'dark', dark) },
      { path: `./themes/${name}-light.json`, name: `${label} Light`, text: writeEditorTheme(`${label} Light`, 'light', light) },
    ],
  }
}

/**
 * Runs at load, so the palettes have to be declared above it. writeEditorTheme may stand below,
 * being a hoisted function.
 */
export const enclosedExtensions = [enclose('Kelpline', kelplineDark, kelplineLight), enclose('Brasslight', brasslightDark, brasslightLight)]

/** The theme as a file of the editor's own form. */
function writeEditorTheme(name: string, type: 'dark' | 'light', palette: Palette): string {
  // One role serves several keys: a new accent changes the focus border, cursor, buttons and links
  // together. Keys that are not listed here are left to the defaults of whoever reads the theme.
  const colors = {
    foreground: palette.text,
    descriptionForeground: palette.dim,
    focusBorder: palette.accent,
    'editor.background': palette.background,
    'editor.foreground': palette.text,
    'editorCursor.foreground': palette.accent,
    'editorLineNumber.foreground': palette.comment,
    'editorLineNumber.activeForeground': palette.text,
    'sideBar.background': palette.side,
    'editorWidget.background': palette.panel,
    'widget.border': palette.border,
    'button.background': palette.accent,
    'button.foreground': palette.onAccent,
    'textLink.foreground': palette.accent,
    'editorError.foreground': palette.error,
    'editorWarning.foreground': palette.warning,
    'editorInfo.foreground': palette.info,
    'gitDecoration.addedResourceForeground': palette.success,
    'gitDecoration.deletedResourceForeground': palette.error,
    'gitDecoration.modifiedResourceForeground': palette.info,
  }
  // The more specific scope wins, not the earlier row. In Kelpline Dark an operator gets dim,
  // #99a7ac, although keyword alone would give #84b7f9, and variable.other.constant gets the
  // number colour although variable has the text colour.
  const scopes: [scope: string[], color: string][] = [
    [['comment'], palette.comment],
    [['keyword', 'storage', 'entity.name.tag'], palette.keyword],
    [['keyword.operator', 'punctuation'], palette.dim],
    [['string'], palette.string],
    [['constant', 'variable.other.constant'], palette.number],
    [['entity.name.function', 'support.function'], palette.function],
    [['entity.name.type', 'support.type', 'support.class'], palette.type],
    [['variable'], palette.text],
  ]
  // Brings each pair into the form of a theme file: comment in Kelpline Dark becomes { scope:
  // ['comment'], settings: { foreground: '#849499' } }.
  const tokenColors = scopes.map(([scope, foreground]) => ({ scope, settings: { foreground } }))
  return JSON.stringify({ name, type, colors, tokenColors }, null, 2)
}
