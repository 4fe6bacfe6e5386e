/*
 * Gathers the German texts from the JSON files below ./de into one dictionary.
 */
import { joinTexts } from './join-texts'

/**
 * The pattern takes in subfolders at any depth, but only files that end in .json. Taking the
 * default export of each hands joinTexts the plain content instead of a module object.
 */
export const dict = joinTexts(import.meta.glob('./de/**/*.json', { eager: true, import: 'default' }))
