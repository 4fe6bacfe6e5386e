/*
 * Joins the Korean JSON files into one dictionary, with no fetch per file.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./ko/**/*.json', { eager: true, import: 'default' }))
