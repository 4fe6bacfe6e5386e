/*
 * Joins the French JSON files; `eager` puts them into this module.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./fr/**/*.json', { eager: true, import: 'default' }))
