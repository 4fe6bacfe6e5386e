/*
 * Gathers the Arabic texts from the JSON files below ./ar into one dictionary.
 */
import { joinTexts } from './join-texts'

/**
 * With eager, Vite's glob gives the texts themselves and not functions that load them, so dict is
 * ready once the module is imported. The name counts: dictionaries.ts reads dict from the imported
 * language.
 */
export const dict = joinTexts(import.meta.glob('./ar/**/*.json', { eager: true, import: 'default' }))
