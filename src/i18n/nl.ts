/*
 * Joins the Dutch JSON files into one dictionary, loaded with this module.
 */
import { joinTexts } from './join-texts'

export const dict = joinTexts(import.meta.glob('./nl/**/*.json', { eager: true, import: 'default' }))
