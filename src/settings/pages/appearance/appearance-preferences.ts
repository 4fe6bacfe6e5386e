/*
 * Declares the rows of the appearance settings as plain data, in three sections that are joined
 * into one ordered list. A row with control 'own' names no setting; LanguageRow draws the one for
 * 'appearance.language' and is tied to it by the same id. The number, switch and choice rows name
 * the setting they stand for, with a step and a unit or with options where the control needs them.
 * Conditions are handed over as uncalled isOffered functions, so whether a row applies is decided
 * when the list is used and not when this module loads.
 */
import { isVSCodeWebView, isWebRuntime } from '../../../runtime/platform'
import { hasLayoutDialog, useLayoutViews } from '../../../shell/layout-views'
import { notOnPhone, onlyOnPhone, type PreferenceSection } from '../../../kit/preferences/preference'

/**
 * Labels and descriptions are translation keys. Keywords are literal words instead, the same in
 * whatever language the page is in, so they list spellings and synonyms side by side, such as
 * colors and colours.
 */
export const themeSection: PreferenceSection = {
  title: 'settings.appearance.section.theme',
  rows: [
    {
      id: 'appearance.theme-mode',
      control: 'own',
      label: 'settings.appearance.themeMode.label',
      keywords: 'dark mode light mode night system color scheme',
    },
    { id: 'appearance.light-theme', control: 'own', label: 'settings.appearance.lightTheme.label', keywords: 'colors colours palette' },
    { id: 'appearance.dark-theme', control: 'own', label: 'settings.appearance.darkTheme.label', keywords: 'colors colours palette black' },
    {
      id: 'appearance.import-theme',
      control: 'own',
      label: 'settings.themeImport.label',
      description: 'settings.themeImport.description',
      keywords: 'import install add custom editor catalog marketplace json',
      // The arrow function is there to turn the answer round: the row is for everywhere but a VS
      // Code webview. Passing isVSCodeWebView itself would offer it in just the wrong place.
      isOffered: () => !isVSCodeWebView(),
    },
  ],
}

/**
 * LanguageRow repeats both the id 'appearance.language' and its label key, so a rename has to be
 * made in both places. The keywords of that row hold language names in their own writing, such as
 * deutsch and 日本語, which gives a word to look for to someone who can't read the present page. Font
 * size is the one row of this section with a setting, and it moves in steps of 5 percent.
 */
export const textSection: PreferenceSection = {
  title: 'settings.appearance.section.text',
  rows: [
    {
      id: 'appearance.language',
      control: 'own',
      label: 'settings.appearance.language.label',
      keywords:
        'language locale translation english deutsch français español português nederlands polski türkçe українська العربية עברית 中文 日本語 한국어',
    },
    {
      id: 'appearance.ui-font',
      control: 'own',
      label: 'settings.appearance.uiFont.label',
      keywords: 'family typeface typography inter geist',
    },
    {
      id: 'appearance.mono-font',
      control: 'own',
      label: 'settings.appearance.monoFont.label',
      keywords: 'family typeface monospace jetbrains fira cascadia',
    },
    {
      id: 'appearance.font-size',
      control: 'number',
      setting: 'fontSize',
      step: 5,
      unit: 'settings.appearance.percent',
      label: 'settings.appearance.fontSize.label',
      description: 'settings.appearance.fontSize.description',
      keywords: 'font text scale zoom bigger smaller large',
    },
  ],
}

/**
 * A function and not a value, so the question is put anew at each call; a constant would keep
 * whatever was true at load. The same goes for hasOwnControls, which reads the store through
 * getState and so also works outside a React component.
 */
const hasPanels = () => hasLayoutDialog('isPanelChoiceOpen')
/** The system draws no frame around this window. */
const hasOwnControls = () => useLayoutViews.getState().windowControls !== null

/**
 * A step counts in the unit of its own row: padding moves by 5 percent, the input bar offset by 4
 * pixels. In options, value is what the setting takes and label is just its name, and the two can
 * differ: 'caption' goes by the key that ends in plain. The two window control rows share one
 * condition and so come and go together, as do the two rows for the installed app.
 */
export const layoutSection: PreferenceSection = {
  title: 'settings.appearance.section.layout',
  rows: [
    {
      id: 'appearance.padding',
      control: 'number',
      setting: 'padding',
      step: 5,
      unit: 'settings.appearance.percent',
      label: 'settings.appearance.padding.label',
      description: 'settings.appearance.padding.description',
      keywords: 'padding density compact gaps',
    },
    {
      id: 'appearance.wide-chat',
      control: 'switch',
      setting: 'wideChatLayoutEnabled',
      label: 'settings.appearance.wideChat.label',
      description: 'settings.appearance.wideChat.description',
      keywords: 'column width full screen',
      isOffered: notOnPhone,
    },
    {
      id: 'appearance.input-bar-offset',
      control: 'number',
      setting: 'inputBarOffset',
      step: 4,
      unit: 'settings.appearance.pixels',
      label: 'settings.appearance.inputBarOffset.label',
      description: 'settings.appearance.inputBarOffset.description',
      keywords: 'input bar composer prompt distance bottom edge higher',
    },
    {
      id: 'appearance.panels',
      control: 'own',
      label: 'settings.appearance.panels.label',
      keywords: 'rail choose hide show buttons order sidebar tabs',
      isOffered: hasPanels,
    },
    {
      id: 'appearance.scrollbars',
      control: 'switch',
      setting: 'alwaysShowScrollbars',
      label: 'settings.appearance.scrollbars.label',
      keywords: 'scroll bar hide',
    },
    {
      id: 'appearance.activity-indicators',
      control: 'switch',
      setting: 'animatedActivityIndicators',
      label: 'settings.appearance.activityIndicators.label',
      description: 'settings.appearance.activityIndicators.description',
      keywords: 'animation spinner motion working sidebar',
    },
    {
      id: 'appearance.window-controls-side',
      control: 'choice',
      setting: 'desktopWindowControlsPosition',
      label: 'settings.appearance.windowControls.side',
      keywords: 'close minimize maximize buttons title bar',
      isOffered: hasOwnControls,
      options: [
        { value: 'left', label: 'settings.appearance.windowControls.left' },
        { value: 'right', label: 'settings.appearance.windowControls.right' },
      ],
    },
    {
      id: 'appearance.window-controls-look',
      control: 'choice',
      setting: 'desktopWindowControlsStyle',
      label: 'settings.appearance.windowControls.look',
      keywords: 'close minimize maximize buttons title bar traffic lights',
      isOffered: hasOwnControls,
      options: [
        { value: 'caption', label: 'settings.appearance.windowControls.plain' },
        { value: 'traffic-lights', label: 'settings.appearance.windowControls.round' },
      ],
    },
    {
      id: 'appearance.mobile-keyboard',
      control: 'choice',
      setting: 'mobileKeyboardMode',
      label: 'settings.appearance.mobileKeyboard.label',
      keywords: 'on-screen keyboard phone resize viewport',
      isOffered: onlyOnPhone,
      options: [
        { value: 'resize-content', label: 'settings.appearance.mobileKeyboard.resize' },
        { value: 'native', label: 'settings.appearance.mobileKeyboard.native' },
      ],
    },
    {
      id: 'appearance.time-format',
      control: 'choice',
      setting: 'timeFormatPreference',
      label: 'settings.appearance.timeFormat.label',
      keywords: 'clock am pm 24 12 hour',
      options: [
        { value: 'auto', label: 'settings.appearance.timeFormat.auto' },
        { value: '12h', label: 'settings.appearance.timeFormat.12h' },
        { value: '24h', label: 'settings.appearance.timeFormat.24h' },
      ],
    },
    {
      id: 'appearance.week-start',
      control: 'choice',
      setting: 'weekStart',
      label: 'settings.appearance.weekStart.label',
      keywords: 'calendar first day schedule',
      // Same condition as for importing a theme. The time format row just above has none, so the
      // two rows don't always appear together.
      isOffered: () => !isVSCodeWebView(),
      options: [
        { value: 'auto', label: 'settings.appearance.weekStart.auto' },
        { value: 'monday', label: 'settings.appearance.weekStart.monday' },
        { value: 'sunday', label: 'settings.appearance.weekStart.sunday' },
        { value: 'saturday', label: 'settings.appearance.weekStart.saturday' },
      ],
    },
    {
      id: 'appearance.installed-name',
      control: 'own',
      label: 'settings.appearance.installedName.label',
      description: 'settings.appearance.installedName.description',
      keywords: 'pwa install app title home screen',
      isOffered: isWebRuntime,
    },
    {
      id: 'appearance.installed-orientation',
      control: 'choice',
      setting: 'pwaOrientation',
      label: 'settings.appearance.installedOrientation.label',
      keywords: 'pwa install app rotate rotation orientation portrait landscape',
      isOffered: isWebRuntime,
      options: [
        { value: 'system', label: 'settings.appearance.installedOrientation.system' },
        { value: 'portrait', label: 'settings.appearance.installedOrientation.portrait' },
        { value: 'landscape', label: 'settings.appearance.installedOrientation.landscape' },
      ],
    },
  ],
}

/**
 * The order here is theme, text, layout. A new section has to be added to this array as well, or
 * whoever reads the array won't know of it.
 */
export const appearanceSections = [themeSection, textSection, layoutSection]
