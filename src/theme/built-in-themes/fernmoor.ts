/*
 * Two plain colour tables, a dark and a light one, which the list of built-in themes expands
 * before anything is drawn. During development every value exported here is sent out as a changed
 * theme, so an export of another kind would be sent as one, too.
 */
import type { ThemeDefinition } from '../../contract/themes'

/**
 * Several entries repeat a colour by hand and have to be changed together: the accent is also
 * cursor and link, `success` and `error` are also the two diff colours, and `mutedForeground`
 * returns in operators, punctuation and the tools. The surfaces grow lighter from `background`
 * over `muted` and `subtle` to `elevated`.
 */
export const fernmoorDark: ThemeDefinition = {
  metadata: { id: 'fernmoor-dark', name: 'Fernmoor Dark', variant: 'dark' },
  colors: {
    primary: { base: '#61d4ca', foreground: '#141815' },
    surface: {
      background: '#141815',
      foreground: '#e2e6e3',
      muted: '#181d19',
      mutedForeground: '#a0a6a2',
      elevated: '#1e221f',
      subtle: '#1b1f1c',
    },
    interactive: {
      border: '#252b27',
      borderHover: '#323834',
      hover: '#e2e6e30f',
      active: '#e2e6e31a',
      selection: '#e2e6e314',
      cursor: '#61d4ca',
    },
    status: { error: '#f5837c', warning: '#e5ab66', success: '#87c788', info: '#77b6e1' },
    syntax: {
      base: {
        comment: '#8c938e',
        keyword: '#72c9a4',
        string: '#c6b470',
        number: '#e8a17a',
        function: '#75c2d4',
        variable: '#e2e6e3',
        type: '#a7bf7f',
        operator: '#a0a6a2',
      },
      tokens: { keywordImport: '#72c9a4', punctuation: '#a0a6a2' },
      highlights: {
        diffAdded: '#87c788',
        diffAddedBackground: '#87c7881c',
        diffRemoved: '#f5837c',
        diffRemovedBackground: '#f5837c1a',
      },
    },
    pr: { merged: '#b89aed' },
    chat: { userMessageBackground: '#1f2621' },
    markdown: { link: '#61d4ca' },
    tools: { description: '#a0a6a2', edit: { lineNumber: '#a0a6a2' } },
  },
}

/**
 * Here only `elevated` is lighter than the page, while `muted` and `subtle` are darker. The last
 * two digits of an eight-digit colour are its opacity: `0a` is 10 of 255, about 4 percent, so
 * hovering tints whatever surface lies below instead of covering it.
 */
export const fernmoorLight: ThemeDefinition = {
  metadata: { id: 'fernmoor-light', name: 'Fernmoor Light', variant: 'light' },
  colors: {
    primary: { base: '#006a6a', foreground: '#ffffff' },
    surface: {
      background: '#f7f9f5',
      foreground: '#262a23',
      muted: '#f0f3ec',
      mutedForeground: '#5c6158',
      elevated: '#fdfefc',
      subtle: '#eaefe6',
    },
    interactive: {
      border: '#e0e5dc',
      borderHover: '#cbd0c6',
      hover: '#262a230a',
      active: '#262a2314',
      selection: '#262a231f',
      cursor: '#006a6a',
    },
    status: { error: '#a72629', warning: '#874e00', success: '#2c6a31', info: '#176490' },
    syntax: {
      base: {
        comment: '#656961',
        keyword: '#0c6944',
        string: '#6e5400',
        number: '#913814',
        function: '#006087',
        variable: '#262a23',
        type: '#4b6119',
        operator: '#5c6158',
      },
      tokens: { keywordImport: '#0c6944', punctuation: '#5c6158' },
      highlights: {
        diffAdded: '#2c6a31',
        diffAddedBackground: '#2c6a311a',
        diffRemoved: '#a72629',
        diffRemovedBackground: '#a7262914',
      },
    },
    pr: { merged: '#6e3ead' },
    chat: { userMessageBackground: '#e4eadf' },
    markdown: { link: '#006a6a' },
    tools: { description: '#5c6158', edit: { lineNumber: '#5c6158' } },
  },
}
